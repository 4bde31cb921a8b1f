// Styles of the disclaimer when it is opened as a page of its own and not in the dialog.
import './disclaimer.css';
import './disclaimer-page.css';

// The document's own page, for those who open it by its address.
import './disclaimer.css';
import './disclaimer-page.css';

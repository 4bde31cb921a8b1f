// The program runs this script in every frame, in an isolated world that page scripts can't reach.
import '../../shell/in-page/guard.ts';
import '../../shell/in-page/port.ts';
import './host.ts';

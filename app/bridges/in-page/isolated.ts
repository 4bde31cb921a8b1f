// The script that the shell puts into every frame, in a world of its own.
import '../../shell/in-page/guard.ts';
import '../../shell/in-page/port.ts';
import './host.ts';

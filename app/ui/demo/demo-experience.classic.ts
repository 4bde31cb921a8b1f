// The main process adds this script to every page of the demonstration, before all others. It marks the page as a demonstration.
// In the workspace it also signs in with the sample account and shows the guide.
import './demo.css';
import { publish } from '../kit/publish.ts';
import { desktop } from '../kit/desktop.ts';
import { startGuide } from './guide.tsx';
import { signInOnce } from './sign-in.ts';
import { simulatedJianying } from './simulated-jianying.ts';

publish('RozudovuDemo', Object.freeze({ enabled: true }));

window.addEventListener('load', () => {
  if (!document.body.hasAttribute('data-workspace-host')) return;
  const real = desktop.jianying() !== null;
  if (!real) window.RozudovuJianyingDesktop = simulatedJianying();
  signInOnce()
    .catch(() => false)
    .then(signedIn => (signedIn ? location.reload() : startGuide(real)));
});

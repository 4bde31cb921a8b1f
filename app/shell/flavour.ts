import { type Flavour, FLAVOURS } from '../rules/brand.ts';

/** The kind of build, and the settings from the command line and the environment. */
export interface StartOptions {
  flavour: Flavour;
  /** Set when packages are built. They ignore all settings for tests and previews. */
  packaged: boolean;
  userData: string;
  headless: boolean;
  debugging: boolean;
  /** A simulated cloud instead of the network: its state folder, or the loopback address of one in another process. */
  cloud: string;
  /** The simulated cloud in the other process has sample works. */
  sampleWorks: boolean;
  /** Another cloud origin than the configured one. */
  origin: string;
  mediaRoot: string;
  /** Gives the demo a media library. */
  localFirstDemo: boolean;
  /** The system whose installers can update this program. Empty when it runs from its sources, unless a test names a system. */
  system: { platform: string; arch: string };
  /** Replaces the build's own key for updates. */
  updateKey: string;
}

const switchValue = (args: readonly string[], name: string): string =>
  args.find(argument => argument.startsWith(`${name}=`))?.slice(name.length + 1) ?? '';

export function readStartOptions(args: readonly string[], env: NodeJS.ProcessEnv): StartOptions {
  const packaged = process.env.DAVEDU_PACKAGED === '1';
  const set = (name: string) => (packaged ? '' : (env[name] ?? ''));
  const development = set('DAVEDU_DEV') === '1';
  const [platform = '', arch = ''] = (packaged ? `${process.platform}-${process.arch}` : set('DAVEDU_UPDATE_SYSTEM')).split('-');
  const flavour: Flavour = !development ? 'release' : set('DAVEDU_DEMO') === '1' ? 'demo' : 'development';
  return {
    flavour,
    packaged,
    userData: switchValue(args, '--user-data-dir'),
    headless: set('DAVEDU_HEADLESS') === '1',
    debugging: set('DAVEDU_DEBUGGING') === '1',
    cloud: set('DAVEDU_CLOUD'),
    sampleWorks: set('DAVEDU_SAMPLE_WORKS') === '1',
    origin: set('DAVEDU_CLOUD_ORIGIN'),
    mediaRoot: set('DAVEDU_MEDIA_ROOT'),
    localFirstDemo: set('DAVEDU_LOCAL_FIRST_DEMO') === '1',
    system: { platform, arch },
    updateKey: set('DAVEDU_UPDATE_KEY'),
  };
}

/** Accepts an HTTPS origin only as browsers write it, because trusted addresses are recognised by comparing with this text. */
export function checkOrigin(value: unknown): string {
  if (typeof value !== 'string' || !value.startsWith('https://') || URL.parse(value)?.origin !== value) {
    throw new Error('云端配置必须是 HTTPS origin');
  }
  return value;
}

export const namesOf = (flavour: Flavour) => FLAVOURS[flavour];

/** The program's names, and its ids, folder names, title endings and prefixes. */

export type Flavour = 'release' | 'development' | 'demo';

interface FlavourNames {
  /** Plain ASCII, because it is part of the browser's user agent. */
  readonly application: string;
  readonly applicationId: string;
  /** Path of the media library below the user's desktop folder. */
  readonly libraryFolder: readonly string[];
  /** The library folder of older program versions, below the documents folder. */
  readonly oldLibraryFolder: string;
}

export const FLAVOURS: Readonly<Record<Flavour, FlavourNames>> = {
  release: {
    application: 'DaveduAI',
    applicationId: 'com.davedu.ai.desktop',
    libraryFolder: ['Davedu素材区'],
    oldLibraryFolder: 'DaveduAI素材',
  },
  development: {
    application: 'DaveduAI-Dev',
    applicationId: 'com.davedu.ai.dev',
    libraryFolder: ['Davedu素材区', '开发版'],
    oldLibraryFolder: 'DaveduAI开发版素材',
  },
  demo: {
    application: 'DaveduAI-Demo',
    applicationId: 'com.davedu.ai.demo',
    libraryFolder: ['Davedu素材区', '模拟体验'],
    oldLibraryFolder: 'DaveduAI模拟素材',
  },
};

export const BRAND = {
  /** The product's name, as users see it. */
  display: 'Rezove DA',
  mascot: 'Davedu',
  platform: 'DaveduAI平台',
  videoPlatform: 'DaveduAI视频平台',
  publicApi: 'Rozudovu Video API',
  publicApiChinese: 'Rozudovu 视频 API',
} as const;

/** Added after a page's own title. */
export const TITLE_ENDINGS = {
  page: ' · Rezove DA',
  host: ' - Rezove DA',
  image: ' - DaveduAI平台',
  editing: ' - DaveduAI视频平台',
  console: ' - DaveduAI',
} as const;

/** The title bar shows a page's title without the product's name. */
export const withoutBrand = (title: string): string => title.replace(/\s*[-·]\s*(Davedu\s*AI|Rezove DA).*$/, '');

/** Every key of the public API begins with this. Texts for customers hide words that begin with its first three characters. */
export const API_KEY_PREFIX = 'rz_live_';

/** Projects that the program makes for chats and automatic runs. Users don't choose them. */
const INTERNAL_PROJECT_PREFIXES = ['davedu-chat-workspace-', 'davedu-automation-'] as const;
export const isInternalProject = (id: string): boolean => INTERNAL_PROJECT_PREFIXES.some(prefix => id.startsWith(prefix));

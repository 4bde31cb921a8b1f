import type { Route } from './core/http.ts';
import type { Cloud } from './index.ts';

/** Releases of the program. Without any the answer is an empty revision, and nothing interrupts whoever is working. */
export const updateRoutes = (cloud: Cloud): Route[] => {
  const releases = cloud.state.table<{ revision: number; app: object | null; prompts: object | null }>('releases');
  return [
    {
      method: 'GET',
      path: '/api/client-release',
      access: 'open',
      answer() {
        const { revision, app, prompts } = releases.get('current') ?? { revision: 1, app: null, prompts: null };
        return { revision, availableReleases: { app, prompts }, app, prompts };
      },
    },
  ];
};

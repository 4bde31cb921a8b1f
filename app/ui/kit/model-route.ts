// Which text model serves a task. This is set in two places: the account's settings for a purpose, and a project's own route for
// the task, which wins when it is "custom". Pages don't receive stored API keys: writing an empty key keeps the stored one.
import { Failure } from '../../rules/failure.ts';
import type { InferenceModel } from '../../rules/inference-models.ts';
import { isObject, type JsonObject, objectOf } from '../../rules/records.ts';
import { withLock } from './locks.ts';

/** The settings of a purpose, or one entry of a route. */
export interface ModelProfile {
  source?: string;
  /** "inherit": the purpose follows the general reasoning settings. */
  selectionSource?: string;
  endpoint?: string;
  model?: string;
  modelId?: string;
  configured?: boolean;
  keyConfigured?: boolean;
  catalog?: InferenceModel[];
  billingUnit?: string;
  inputPrice?: number;
  outputPrice?: number;
  /** What the service can do, such as `assetDesign` or `extractionProtocol`. */
  [capability: string]: unknown;
}

export interface CreativeRoute {
  primary: ModelProfile;
  backup: ModelProfile;
}

interface RoutePlace {
  purpose: string;
  /** Without a task or a project only the settings are read. */
  task?: string;
  projectId?: string;
}

export interface RouteReading extends RoutePlace {
  general: ModelProfile;
  /** If no route was read, both entries have the source "inherit". */
  route: CreativeRoute;
  custom: boolean;
  /** The profile that is used: the route's primary entry if `custom`, otherwise the settings of the purpose. */
  profile: ModelProfile;
}

/** Sends a request for the page that uses the routes: POST with a body, GET without one, or the method in `options`. */
export type RouteCall = (path: string, body?: JsonObject, options?: { method: 'PUT' }) => Promise<unknown>;

const ROUTES_PATH = '/api/script-assets/storyboard';
const settingsPath = (purpose: string) => `/api/script-assets/settings?purpose=${encodeURIComponent(purpose)}`;
const INHERIT = { source: 'inherit' };

export const hasKey = (profile: ModelProfile): boolean => Boolean(profile.configured || profile.keyConfigured);
export const isAvailable = (profile: ModelProfile): boolean => Boolean(profile.endpoint && profile.model) && hasKey(profile);

/** A profile as requests contain it, with an empty key. */
export const customEntry = (profile: ModelProfile, model = profile.model): JsonObject => ({
  source: 'custom',
  endpoint: profile.endpoint,
  model,
  apiKey: '',
});

/** Whether both readings use the same model of the same service. */
const sameModel = (a: RouteReading, b: RouteReading): boolean =>
  a.custom === b.custom && a.profile.endpoint === b.profile.endpoint && a.profile.model === b.profile.model;

export const sameReading = (a: RouteReading, b: RouteReading): boolean => JSON.stringify(a) === JSON.stringify(b);

interface ModelSwitch {
  /** Name of the lock between windows. */
  lock: string;
  /** The settings that the user saw when choosing. */
  expected: RouteReading;
  /** Runs first inside the lock. Throws when the user's choice no longer applies. */
  check?(): void;
  /** By default `sameModel`. */
  same?(expected: RouteReading, found: RouteReading): boolean;
  /** The error text when the settings have been changed elsewhere since `expected`. Nothing is written then. */
  changedText: string;
  save(found: RouteReading): Promise<unknown>;
}

export interface ModelRoutes {
  read(place: RoutePlace): Promise<RouteReading>;
  /** The service's answer, unchanged. `models` is a list only if the service could name its models. */
  list(reading: RouteReading, options?: { ownEndpoint?: boolean }): Promise<{ models?: unknown; catalog?: InferenceModel[] }>;
  /** Saves `primary` in the route. The route's backup stays as it is. */
  saveRoute(reading: RouteReading, primary: JsonObject): Promise<unknown>;
  saveSettings(purpose: string, settings: JsonObject): Promise<unknown>;
  /** Saves the model where the current one is set. With `ownPurpose`, the general reasoning settings stay unchanged. */
  saveModel(reading: RouteReading, modelId: string, options?: { ownPurpose?: boolean }): Promise<unknown>;
  /** Under the lock: reads, compares, saves and reads again. The caller checks the reading that is returned. */
  change(change: ModelSwitch): Promise<RouteReading>;
}

export function modelRoutes(call: RouteCall, incompleteText: string): ModelRoutes {
  const routeCall = ({ task, projectId }: RoutePlace, action: string, more: JsonObject = {}) =>
    call(ROUTES_PATH, { action: `creative-route-${action}`, task, projectId, ...more });

  const routes: ModelRoutes = {
    async read({ purpose, task, projectId }) {
      const place = { purpose, task, projectId };
      const [settings, found] = await Promise.all([
        call(settingsPath(purpose)),
        task && projectId ? routeCall(place, 'read') : { primary: INHERIT, backup: INHERIT },
      ]);
      const general = objectOf(settings).settings;
      const { primary, backup } = objectOf(found);
      if (!isObject(general) || !isObject(primary) || !isObject(backup)) throw new Failure(incompleteText);
      const custom = primary.source === 'custom';
      return { ...place, general, route: { primary, backup }, custom, profile: custom ? primary : general };
    },
    async list(reading, { ownEndpoint = false } = {}) {
      // Never send the key of the account's settings to a route's own service.
      if (reading.custom) return objectOf(await routeCall(reading, 'models'));
      const inherits = !ownEndpoint && reading.profile.selectionSource === 'inherit';
      const probe = { ...(inherits ? INHERIT : customEntry(reading.profile)), listModels: true };
      return objectOf(await call(`/api/script-assets/test?purpose=${encodeURIComponent(reading.purpose)}`, probe));
    },
    saveRoute(reading, primary) {
      const { backup } = reading.route;
      return routeCall(reading, 'save', { primary, backup: backup.source === 'custom' ? customEntry(backup) : INHERIT });
    },
    saveSettings: (purpose, settings) => call(settingsPath(purpose), settings, { method: 'PUT' }),
    saveModel(reading, modelId, { ownPurpose = false } = {}) {
      if (reading.custom) return routes.saveRoute(reading, { modelId });
      const inherits = !ownPurpose && reading.profile.selectionSource === 'inherit';
      return routes.saveSettings(inherits ? 'reasoning' : reading.purpose, { modelId });
    },
    change: ({ lock, expected, check, same = sameModel, changedText, save }) =>
      withLock(lock, async () => {
        check?.();
        const found = await routes.read(expected);
        if (!same(expected, found)) throw new Failure(changedText);
        await save(found);
        return routes.read(expected);
      }),
  };
  return routes;
}

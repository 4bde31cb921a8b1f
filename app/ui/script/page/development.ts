// The development build turns novels into scripts with a separate service. New templates can be tried there without affecting
// customers.
import { objectOf, stringOf } from '../../../rules/records.ts';
import { STORYBOARD_PATH } from '../../kit/durable-request.ts';

export const STYLES_PATH = '/api/script-assets/styles';
const DEVELOPMENT_ID = 'dev-adapt-';

export const developmentStudio = (): boolean => /\bDaveduAI-Dev\//.test(navigator.userAgent);

/**
 * The prefix lets studioDevelopmentPath recognise a later query for this request by its path
 * alone, without a body.
 */
export const adaptationRequestId = (): string => (developmentStudio() ? DEVELOPMENT_ID : '') + crypto.randomUUID();

/**
 * Changes nothing outside the development build. There, a storyboard path moves if it has no body
 * or carries an adapt request of config version 1 with a prefixed id; other storyboard bodies
 * stay. For example, "/api/script-assets/styles" becomes
 * "/api/development-studio/script-assets/styles".
 */
export function studioDevelopmentPath(path: string, body?: object): string {
  if (!developmentStudio()) return path;
  const { action, adaptationConfigVersion, requestId } = objectOf(body);
  const adapts = action === 'adapt' && adaptationConfigVersion === 1 && stringOf(requestId).startsWith(DEVELOPMENT_ID);
  const moves =
    (path === STORYBOARD_PATH && (!body || adapts)) ||
    path === STYLES_PATH ||
    path.startsWith(`/api/script-assets/requests/${DEVELOPMENT_ID}`);
  return moves ? path.replace(/^\/api/, '/api/development-studio') : path;
}

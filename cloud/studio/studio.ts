// The script studio's paths: paid requests to reasoning models, the choice of those models, and the public art styles.
import { type Call, Refusal, type Route } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { createAnswers } from './answers.ts';
import { createModels, type Models } from './models.ts';
import { createStudioRequests, type StudioRequests } from './requests.ts';
import { createStyles, type Styles } from './styles.ts';

/** Development builds send their requests for adaptations and styles to the second root. */
const ROOTS = ['/api/script-assets', '/api/development-studio/script-assets'];

export interface Studio {
  models: Models;
  styles: Styles;
  requests: StudioRequests;
}

/**
 * `models` and `styles` are built on the same state, while `requests` also gets the clock,
 * accounts and pace of the cloud.
 */
export const createStudio = (base: Pick<Cloud, 'state' | 'clock' | 'accounts' | 'pace'>): Studio => ({
  models: createModels(base.state),
  styles: createStyles(base.state),
  requests: createStudioRequests(base),
});

export const studioRoutes = ({ studio: { models, styles, requests } }: Cloud): Route[] => {
  const answers = createAnswers(models, styles);
  // Hands over the answer as a function, so that `requests.run` decides whether and when it is
  // worked out. A repeated id can therefore get its stored result.
  const paid = (call: Call, action: keyof typeof answers) => requests.run(call, action, () => answers[action](call));

  // One path serves many actions, told apart by the body. The route actions go straight to
  // `models` and skip `paid`, so they need no request id.
  function storyboard(call: Call) {
    const { action } = call.body;
    if (action === 'creative-route-read') return models.readRoute(call);
    if (action === 'creative-route-save') return models.saveRoute(call);
    if (action === 'creative-route-models') return models.list();
    // Spelling out the names narrows `action` to keys of `answers`. It also keeps `extract` out,
    // which has a path of its own.
    if (action === 'split' || action === 'analyze' || action === 'adapt' || action === 'creative') return paid(call, action);
    throw new Refusal(400, '不支持的制作操作', { code: 'invalid_input', requestState: 'failed' });
  }

  // Both roots get the same handlers over the same stores, so a request posted under one root can
  // be read under the other.
  const family = (root: string): Route[] => [
    { method: 'POST', path: `${root}/extract`, access: 'account', answer: call => paid(call, 'extract') },
    { method: 'POST', path: `${root}/storyboard`, access: 'account', answer: storyboard },
    {
      method: 'GET',
      path: `${root}/storyboard`,
      access: 'account',
      answer: () => ({ adaptationPrompts: 1, chatAttachments: true }),
    },
    { method: 'GET', path: `${root}/requests/{id}`, access: 'account', answer: requests.read },
    { method: 'GET', path: `${root}/settings`, access: 'account', answer: models.readSettings },
    { method: 'PUT', path: `${root}/settings`, access: 'account', answer: models.saveSettings },
    { method: 'POST', path: `${root}/test`, access: 'account', answer: models.test },
    { method: 'GET', path: `${root}/styles`, access: 'account', answer: styles.catalog },
  ];
  // The last path lies outside both roots and so is added once, not per family.
  return [
    ...ROOTS.flatMap(family),
    { method: 'GET', path: '/api/skill-runtime', access: 'account', answer: () => ({ siteSkills: 1 }) },
  ];
};

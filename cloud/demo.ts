/*
 * Offers routes that let a visitor try the cloud without real data: they return the story with the
 * demo login and the scenario names, an account's sample records, a team for the account, and a
 * way to arm a scenario. The routes keep no state of their own. What they change lies in the
 * `cloud` that is passed in, so an armed scenario shows its effect in later requests to other
 * routes.
 */
import { Refusal, type Route, text } from './core/http.ts';
import type { Cloud } from './index.ts';
import { SAMPLE_PASSWORD } from './account/accounts.ts';
import { becomeTeam } from './account/team.ts';
import type { ScenarioName, ScenarioOptions } from './core/scenarios.ts';
import { SCENARIO_NAMES } from './scenarios.ts';
import { browserRecords } from './starlight/records.ts';
import { story } from './starlight/story.ts';

export const demoRoutes = (cloud: Cloud): Route[] => [
  {
    method: 'GET',
    path: '/api/demo/info',
    access: 'open',
    answer: () => ({ script: story(), account: { username: 'demo', password: SAMPLE_PASSWORD }, scenarios: SCENARIO_NAMES }),
  },
  {
    method: 'GET',
    path: '/api/demo/records',
    access: 'account',
    answer: call => ({ records: browserRecords(cloud, call.account.username) }),
  },
  {
    // Gives the account a team. Outside the demonstration, an operator has to allow this first.
    method: 'POST',
    path: '/api/demo/team',
    access: 'account',
    answer({ account }) {
      // An account that has another role or already has a studio is left as it is and gets the
      // same empty reply.
      if (account.role === 'user' && !account.studio) becomeTeam(cloud, account, '');
      return {};
    },
  },
  {
    method: 'POST',
    path: '/api/demo/scenario',
    access: 'open',
    answer(call) {
      const { body } = call;
      const name = body.result === 'failed' ? 'video.fail' : text(body.arm, 100);
      // Object.hasOwn rejects inherited names such as `constructor`, which a plain lookup or `in`
      // would accept.
      if (!Object.hasOwn(SCENARIO_NAMES, name)) throw new Refusal(400, '未知的模拟场景', { code: 'unknown_scenario' });
      const options = (body.options ?? {}) as ScenarioOptions;
      // A failed result of a signed-in visitor is limited to that visitor's account, so other
      // accounts don't meet the failure.
      const account = call.visitor && body.result === 'failed' ? { match: { account: call.visitor.username } } : {};
      // The order of the spreads matters: a `match` in the sent options replaces the one for the
      // account, while `times` comes last and overrides one in the options. Without `body.times`
      // the scenario is armed once.
      cloud.arm(name as ScenarioName, { ...account, ...options, times: Number(body.times ?? 1) });
      return { armed: name };
    },
  },
];

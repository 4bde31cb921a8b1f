// What users did with the creative services, read from the records that those services keep.
import { objectOf } from '../../../app/rules/records.ts';
import { type Call, type Json, Refusal, type Route, text } from '../../core/http.ts';
import { withoutSecrets } from '../../core/log.ts';
import type { Cloud } from '../../index.ts';
import type { CloudProject, Skills } from '../../library/library.ts';
import { iso, namesOf, pageOf, searchOf } from '../common.ts';

/**
 * Brings three sorts of stored records, creative requests, saved scripts and saved skills, into
 * one common row form and serves them under a single path. The `view` parameter picks the source,
 * and any value other than `skills` or `scripts` means requests. With an `id` the answer is one
 * record with its details; otherwise the rows are filtered, sorted newest first and cut into
 * pages. `detail` is a function, so the larger content is built only for the record that is
 * opened.
 */
const PAGE_SIZE = 30;
const DAY_MS = 86_400_000;

interface Activity {
  at: number;
  username: string;
  record: { id: string; action: string; title: string; status: string; request_id?: string; [more: string]: unknown };
  detail(): Json;
}

const requests = (cloud: Cloud): Activity[] =>
  [...cloud.studio.requests.records.entries()].map(([id, request]) => {
    const { body, value, model, readyAt } = request;
    const ended = value.ok ? 'succeeded' : 'failed';
    // The result is already stored while the request still counts as running. Until `readyAt` the
    // status hides it, and the error and the receipt follow the status.
    const status = cloud.clock.now() < readyAt ? 'processing' : ended;
    return {
      at: request.createdAt,
      username: request.username,
      record: {
        id,
        action: request.action,
        title: text(body.title ?? body.text ?? body.script, 30).split('\n')[0] ?? '',
        status,
        project_id: request.projectId,
        request_id: request.requestId,
        source: 'server',
        error: status === 'failed' ? value.error : undefined,
      },
      detail: () => ({
        snapshot: { input: withoutSecrets(body), configuration: model ? { model, amount: request.amount } : null },
        receipt:
          status === 'processing' ? null : { status, response_status: request.status, updated_at: iso(readyAt), result: value },
      }),
    };
  });

/**
 * Gives one row per document of a project. The documents carry no time of their own here, so all
 * of them show the project's last update.
 */
const scripts = (cloud: Cloud): Activity[] =>
  [...cloud.state.table<CloudProject>('projects').entries()].flatMap(([key, project]) =>
    Object.entries(project.documents ?? {}).map(([name, { value }]) => ({
      at: project.updatedAt,
      username: project.username,
      record: { id: `${key}:${name}`, action: 'script-save', title: project.name, status: 'saved', project_id: project.id },
      detail: () => ({ snapshot: { document: withoutSecrets(objectOf(value)) } }),
    })),
  );

/**
 * The time belongs to the whole library, so its skills share it. Without a saved time it is 0,
 * which sorts these rows last and drops them when a `from` date is chosen.
 */
const skills = (cloud: Cloud): Activity[] =>
  [...cloud.state.table<Skills>('skills').entries()].flatMap(([username, library]) =>
    Object.values(library.records).map(asset => ({
      at: library.savedAt ?? 0,
      username,
      record: { id: `${username}:${asset.id}`, action: 'skill-save', title: asset.name, status: 'saved' },
      detail: () => ({ snapshot: { asset } }),
    })),
  );

export const activityRoutes = (cloud: Cloud): Route[] => {
  const recordOf = ({ at, username, record }: Activity) => ({ ...record, ...namesOf(cloud, username), created_at: iso(at) });

  function read(call: Call): Json {
    const { query } = call;
    const view = query.get('view');
    const all = (view === 'skills' ? skills : view === 'scripts' ? scripts : requests)(cloud);
    if (query.has('id')) {
      // Searches only the chosen view, so the request has to send the same `view` as the list did.
      // The other filters are ignored here.
      const found = all.find(activity => activity.record.id === query.get('id'));
      if (!found) throw new Refusal(404, '记录不存在', { code: 'record_not_found' });
      return { record: recordOf(found), ...found.detail() };
    }
    // A day begins at midnight in Beijing, whatever the server's time zone. A missing or malformed
    // date gives NaN, which the two fallbacks below turn into an open range.
    const startOf = (name: string) => Date.parse(`${query.get(name)}T00:00:00+08:00`);
    const from = startOf('from') || 0;
    // The end is exclusive and lies one day after the start of `to`, so that day is included. The
    // same date in both fields covers 24 hours.
    const until = startOf('to') + DAY_MS || Infinity;
    // A filter that is missing or empty lets every value through.
    const chosen = (name: string, value: string) => !query.get(name) || query.get(name) === value;
    const matches = searchOf(call);
    const listed = all
      .filter(({ at, record }) => at >= from && at < until && chosen('action', record.action) && chosen('status', record.status))
      .filter(({ username, record }) => matches(namesOf(cloud, username).loginName, record.title, record.request_id))
      .sort((one, other) => other.at - one.at);
    const { rows, total } = pageOf(call, listed, PAGE_SIZE);
    return { total, records: rows.map(recordOf) };
  }

  return [{ method: 'GET', path: '/api/admin/creative-activity', access: 'admin', answer: read }];
};

/*
 * Keeps the feed of published releases and serves it to programs and to the release centre. The
 * feed holds one release of each kind and a revision that goes up with each publication. An
 * administrator must send the revision last seen and an id for the request, which stops lost
 * updates and double publishing. A planned release waits in its own table until someone reads the
 * feed after its time.
 */
import { Failure } from '../../app/rules/failure.ts';
import { isId } from '../../app/rules/records.ts';
import { type ReleaseKind, type Releases, validateRelease } from '../../app/rules/release-validation.ts';
import { type Call, Refusal, type Route } from '../core/http.ts';
import type { Cloud } from '../index.ts';

/** What is published now. The revision never falls, so a program notices a feed that is older than what it has seen. */
interface Feed {
  revision: number;
  app: Releases['app'] | null;
  prompts: Releases['prompts'] | null;
}

/**
 * Kept under the id of the request, so that a repeat can be recognised and answered with the first
 * time of publication.
 */
interface Publication {
  kind: ReleaseKind;
  release: object;
  publishedAt: string;
}

/** A release that is published automatically at the time `at`. */
interface Planned {
  kind: ReleaseKind;
  release: object;
  at: number;
}

export function createReleases({ state, clock }: Pick<Cloud, 'state' | 'clock'>) {
  const feeds = state.table<Feed>('releases');
  const publications = state.table<Publication>('release-publications');
  const planned = state.table<Planned>('planned-releases');

  // Replaces the release of one kind and keeps the other. With no stored feed the count starts at
  // 1, so the first publication gives 2. Validation runs before the write, so an invalid release
  // leaves the feed as it was.
  const publish = <Kind extends ReleaseKind>(kind: Kind, release: object): Feed => {
    const current = feeds.get('current') ?? { revision: 1, app: null, prompts: null };
    return feeds.set('current', { ...current, revision: current.revision + 1, [kind]: validateRelease(kind, release) });
  };

  // Reading can write: no timer runs, so a planned release that is due is published here. Code
  // that needs the current revision should call this and not read the table.
  const feed = (): Feed => {
    const next = planned.get('next');
    if (next && next.at <= clock.now())
      state.together(() => {
        // The plan is removed even when its release is skipped, so it is tried once.
        planned.delete('next');
        // A release that was published before the planned time is kept.
        if (!feeds.get('current')?.[next.kind]) publish(next.kind, next.release);
      });
    return feeds.get('current') ?? { revision: 1, app: null, prompts: null };
  };

  return {
    feed,
    publish,
    // There is a single place for a plan, so a second one replaces the first.
    plan: (kind: ReleaseKind, release: object, at: number) => void planned.set('next', { kind, release, at }),
    publications,
  };
}

export type ReleaseService = ReturnType<typeof createReleases>;

export const releaseRoutes = ({ releases, clock, state }: Cloud): Route[] => {
  /** The user of the demonstration may try the release centre too. */
  const checkRight = ({ account }: Call) => {
    if (!account.primaryAdmin && account.username !== 'demo') throw new Refusal(403, '没有权限', { code: 'forbidden' });
  };

  // Turns a failed validation into a 400 with its own message. Other errors pass through
  // unchanged.
  const checked = (kind: unknown, release: unknown) => {
    try {
      return validateRelease(kind as ReleaseKind, release);
    } catch (error) {
      if (error instanceof Failure) throw new Refusal(400, error.message, { code: 'invalid_release' });
      throw error;
    }
  };

  return [
    {
      method: 'GET',
      path: '/api/client-release',
      access: 'open',
      answer() {
        const { revision, app, prompts } = releases.feed();
        return { revision, availableReleases: { app, prompts }, app, prompts };
      },
    },
    {
      method: 'GET',
      path: '/api/admin/client-release',
      access: 'account',
      answer(call) {
        checkRight(call);
        return releases.feed();
      },
    },
    {
      method: 'PUT',
      path: '/api/admin/client-release',
      access: 'account',
      answer(call) {
        checkRight(call);
        const { kind, release, revision, mutationId } = call.body;
        if (!isId(mutationId, 100)) throw new Refusal(400, '缺少发布标识', { code: 'invalid_input' });
        const valid = checked(kind, release);
        // Looked up before the revision is compared. The first request has already raised the
        // revision, so its repeat would otherwise be refused as out of date.
        const earlier = releases.publications.get(mutationId);
        if (earlier) {
          // Compares the validated releases as JSON text, so the order of fields counts too.
          if (earlier.kind !== kind || JSON.stringify(earlier.release) !== JSON.stringify(valid))
            throw new Refusal(409, '发布标识已用于其他内容', { code: 'idempotency_conflict' });
          call.log.replayOf = mutationId;
          // A repeat gets the feed as it is now, which may hold later releases, with the time of
          // its own publication.
          return { ...releases.feed(), publishedAt: earlier.publishedAt };
        }
        // If the feed is at 2, a request made from 1 is refused and must read again. A planned
        // release that falls due in this call raises the revision too.
        if (revision !== releases.feed().revision) throw new Refusal(409, '发布记录已更新', { code: 'revision_conflict' });
        const publishedAt = new Date(clock.now()).toISOString();
        call.log.created = mutationId;
        // The record and the feed belong together. If only the feed were written, a repeat would
        // find no record and be refused for its old revision.
        return state.together(() => {
          releases.publications.set(mutationId, { kind: kind as ReleaseKind, release: valid, publishedAt });
          return { ...releases.publish(kind as ReleaseKind, valid), publishedAt };
        });
      },
    },
  ];
};

// Remembers which library assets each shot of a batch will use. A plan is kept until its shot, the voices or the library change.
import { nextTurn } from '../../kit/turn.ts';
import type { PlanAsset, VoiceRoles } from './binding-plan.ts';
import { type PlannedShot, type ShotPlan, shotPlanner } from './shot-plan.ts';

const SLICE_MS = 8;

/** All properties of an asset that a plan depends on. */
const factsOf = (asset: PlanAsset) => [
  [asset.id, asset.name, asset.version, asset.dataUrl || asset.url],
  [asset.mediaType, asset.kind, asset.mimeType, asset.characterName, asset.voiceRole],
  [asset.mediaMissing, asset.pendingUpload, asset.uploading],
];

export class PlanCache<A extends PlanAsset> {
  library: readonly A[] = [];
  private signature = '';
  private planner = shotPlanner<A>([], {});
  private plans = new WeakMap<PlannedShot, PlannedShot & { plan: ShotPlan<A> }>();

  /**
   * Drops the plans if the library or the voices have changed, and returns whether they have. A run calls this before every shot,
   * nearly always without a change.
   */
  use(library: readonly A[], voiceRoles: VoiceRoles): boolean {
    this.library = library;
    const signature = JSON.stringify([library.map(factsOf), voiceRoles]);
    if (signature === this.signature) return false;
    this.signature = signature;
    this.planner = shotPlanner(library, voiceRoles);
    this.plans = new WeakMap();
    return true;
  }

  /** Returns the plan if it has already been made. */
  peek(shot: PlannedShot): ShotPlan<A> | undefined {
    const kept = this.plans.get(shot);
    return kept?.text === shot.text && kept.selection === shot.selection ? kept.plan : undefined;
  }

  of(shot: PlannedShot): ShotPlan<A> {
    const plan = this.peek(shot) ?? this.planner(shot);
    this.plans.set(shot, { text: shot.text, selection: shot.selection, plan });
    return plan;
  }

  /** Plans many shots in short slices, so that the page doesn't freeze. */
  async warm(shots: readonly PlannedShot[], isWanted: () => boolean): Promise<void> {
    // Pause before the first shot too: the caller has already used some time of this turn.
    let since = Number.NEGATIVE_INFINITY;
    for (const shot of shots) {
      if (this.peek(shot)) continue;
      if (performance.now() - since > SLICE_MS) {
        await nextTurn();
        if (!isWanted()) return;
        since = performance.now();
      }
      this.of(shot);
    }
  }
}

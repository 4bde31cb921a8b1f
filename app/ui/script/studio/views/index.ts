// The studio's views that the rest of the page uses.
export { AssetsStep } from './assets-step.tsx';
export { BatchPreview, BatchTools } from './batch-step.tsx';
export { Choice } from './choice.tsx';
export { isOutdated, RatioField, SplitControls } from './controls.tsx';
export { AiStoryboard, EpisodeChoice, ProcessingRoute, SourceActions } from './intake.tsx';
export { MoreMenu } from './more-menu.tsx';
export { PartitionSection } from './partition-section.tsx';
export { ShotsStep } from './shots-step.tsx';
export { isReadyForBatch, projectOverviewText, sourceTexts } from './texts.ts';

// How the video page looks inside the workbench: without its own navigation, and with the batch panel in a fixed place.
import { BATCH_PANEL } from '../../kit/contracts/batch.ts';

/**
 * BatchFrame looks for this id before it adds the style and its click listener, so each loaded
 * document gets both once. A reloaded page is a new document without the id and is styled again.
 */
export const BATCH_STYLE_ID = 'studioEmbeddedBatchStyle';

/**
 * Built from the shared contract, so the selectors follow the panel's id. In the style below, one
 * variable sets both the panel's width and the right inset of the view, which keeps them side by
 * side: at 400px the view ends where the panel begins. Up to 850px wide both join the normal flow,
 * and `order: -1` puts the panel first. The `[open]` rules leave a closed panel alone.
 */
const PANEL = `#${BATCH_PANEL.id}`;

/** The panel's own place and size are inline styles, which only `!important` overrides. */
export const BATCH_STYLE = `
  :root { --batch-column: 400px; }
  .account-bar, #projectContextBar, #desktopCaptionArea, #pageHomeNavigation, #studioBackdrop, #themeToggleBtn,
  ${PANEL} .${BATCH_PANEL.windowControl} { display: none !important; }
  html, body { min-width: 0; }
  .studio-view { inset: 0 var(--batch-column) 0 0 !important; }
  ${PANEL}[open] {
    position: fixed !important;
    inset: 0 0 0 auto !important;
    width: var(--batch-column) !important;
    height: 100% !important;
    min-width: 0 !important;
    max-width: none !important;
    max-height: none !important;
    margin: 0 !important;
    border-left: 1px solid var(--line) !important;
    border-radius: 0 !important;
    box-shadow: none !important;
    transform: none !important;
  }
  ${PANEL} .${BATCH_PANEL.body} { flex: 1; }

  @media (max-width: 1350px) {
    #studioGenerateView:not([hidden]) { display: flex; flex-direction: column; gap: var(--space-3); overflow: hidden auto; }
    #studioGenerateView > * { position: static; flex: none; box-shadow: none; }
    #studioGenerateView > :not(.composer) { min-height: 300px; }
    .composer .prompt { flex: none; height: 220px; min-height: 180px; }
    .composer .four { grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 10px; }
  }
  @media (max-width: 850px) {
    html, body { height: auto; overflow: visible; }
    body { display: flex; flex-direction: column; }
    .studio-view { position: static !important; }
    ${PANEL}[open] {
      position: static !important;
      order: -1;
      width: 100% !important;
      height: 100vh !important;
      border-left: 0 !important;
      border-bottom: 1px solid var(--line) !important;
    }
  }
`;

// The model picker: a button that opens a popover with one card for each model and resolution, and a filter for model families.
// The button replaces the model select on the screen, but the hidden select still holds the chosen model.
import { render, type VNode } from 'preact';
import { billingUnit, moneyText } from '../../../rules/prices.ts';
import { own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { DaveduVideoModelChoices, type ModelChoice } from '../../../rules/video-model-choices.ts';
import { Icon } from '../../kit/design/icon.tsx';
import { placeAt } from '../../kit/design/popover.tsx';
import { element } from '../elements.ts';
import { storageSet } from '../storage.ts';
import { modelBillingModeFor, modelCapabilitiesFor } from './catalog.ts';
import { modelDurationsFor, modelResolutionFor, modelUnitPriceFor } from './checks.ts';
import { videoModels } from './state.ts';
import './picker.css';

/**
 * The first pattern that matches wins, so the Rozudovu pattern with a version stands before the
 * bare one. The empty group `()` keeps `match[1]` defined but empty, which gives the family
 * without a number.
 */
const MODEL_FAMILIES: readonly [RegExp, string][] = [
  [/rozudovu[\s_-]*(\d+(?:\.\d+)?)/i, 'Rozudovu'],
  [/rozudovu()/i, 'Rozudovu'],
  [/\bwan[\s_-]*(\d+(?:\.\d+)?)/i, 'Wan'],
  [/(?:minimax|海螺)()/i, 'MiniMax'],
  [/\bveo()/i, 'Veo'],
  [/\bsora()/i, 'Sora'],
  [/(?:可灵|\bkling)()/i, '可灵 Kling'],
];

/**
 * Works on the displayed name, not the id. "Wan 2.6 Pro" gives "Wan 2.6", while "Sora 2" gives
 * just "Sora" because its pattern captures no version. "Wan" without a number matches nothing here
 * and lands in the last group.
 */
function modelFamily(name: string): string {
  for (const [pattern, family] of MODEL_FAMILIES) {
    const match = pattern.exec(name);
    if (match) return match[1] ? `${family} ${match[1]}` : family;
  }
  return '其他模型';
}

// ---- What the select offers

const modelSelect = () => element('derodoModel');

/**
 * Joins an option with the tables that `renderDerodoModels` filled. The option's text already
 * carries the status suffix, so `name` shows it too, and `disabled` follows the option rather than
 * being worked out again.
 */
function entryOf(option: HTMLOptionElement) {
  const id = option.value;
  const variants = own(videoModels.modelVariants, id) ?? [];
  return {
    id,
    disabled: option.disabled,
    error: modelCapabilitiesFor(id).catalogError ?? '',
    name: option.text,
    family: modelFamily(option.text),
    variants,
    specs: variants.map(variant => variant.label || variant.resolution).filter(Boolean),
    price: modelUnitPriceFor(id),
    unit: billingUnit(modelBillingModeFor(id)).word,
    durations: modelDurationsFor(id),
  };
}

type Choice = ModelChoice<ReturnType<typeof entryOf>>;

/**
 * Skips the placeholder, whose value is empty. The choices are built anew on each call, so they
 * match the select and the tables at that moment.
 */
const choicesIn = (select: HTMLSelectElement): Choice[] =>
  DaveduVideoModelChoices.expand([...select.options].filter(option => option.value).map(entryOf));

/**
 * The resolution select belongs to the chosen model, so this is only meaningful for
 * `select.value`. An empty value in that select is kept; `??` falls back only when the element is
 * missing.
 */
const chosenResolution = (model: string) => element('modelResolutionSelect')?.value ?? modelResolutionFor(model);

/**
 * Both parts must match: a model with two resolutions has two cards with the same id, and only one
 * of them may be marked.
 */
const isChosen = (choice: Choice, select: HTMLSelectElement) =>
  choice.id === select.value && choice.resolution === chosenResolution(select.value);

/**
 * Covers the chosen model and resolution as well as the choices, so that moving the check mark
 * also counts as a change. `sync` compares it with `drawn` to skip needless redraws.
 */
const signatureOf = (select: HTMLSelectElement, choices: readonly Choice[]) =>
  JSON.stringify([select.value, chosenResolution(select.value), choices]);

const priceText = (choice: Choice) => `${moneyText(choice.price)}元/${choice.unit}`;
const tooltip = (choice: Choice) => choice.error || [choice.name, choice.specs.join(' / '), priceText(choice)].join(' · ');

// ---- The popover

const SEARCH_FROM = 13;
/**
 * Only a label. In the state and in the filter, all families are the empty string.
 */
const ALL = '全部模型';

/**
 * The state behind one trigger button. It is changed in place, and `draw` must run afterwards for
 * a change to show.
 */
interface Picker {
  trigger: HTMLButtonElement;
  popover: HTMLElement | null;
  /** The model family that is shown; empty for all families. */
  family: string;
  /**
   * The text as typed. `Panel` trims it and lowers its case only for comparing, so the input isn't
   * rewritten while the user types.
   */
  query: string;
  drawn: string;
  /** Whether the popover was open when the pointer went down on the trigger. The browser closes it before the click arrives. */
  wasOpen: boolean;
}

/**
 * The one picker of the page. `sync` creates it, and creates another if the trigger is no longer
 * in the document.
 */
let picker: Picker | null = null;

/**
 * Asks the browser instead of keeping a flag, because an `auto` popover can be closed without any
 * call from here. False while the popover hasn't been built.
 */
const isOpen = ({ popover }: Picker) => popover?.matches(':popover-open') ?? false;

/**
 * Holds no state: each handler passes the change up, and `draw` renders again. The family buttons
 * come from all choices but their numbers count only search matches, so a family can stay visible
 * with 0.
 */
function Panel(props: {
  choices: readonly Choice[];
  chosen: (choice: Choice) => boolean;
  family: string;
  query: string;
  filter: (family: string) => void;
  search: (query: string) => void;
  choose: (choice: Choice) => void;
}): VNode {
  const { choices, family } = props;
  const query = props.query.trim().toLowerCase();
  // The query is one piece of text, not separate words. For name and family "Wan 2.6" with the
  // spec "720p", "2.6 720p" matches but "wan 720p" doesn't. An empty query matches everything.
  const matching = choices.filter(choice =>
    `${choice.name} ${choice.family} ${choice.specs.join(' ')}`.toLowerCase().includes(query),
  );
  const shown = matching.filter(choice => !family || choice.family === family);
  const families = ['', ...new Set(choices.map(choice => choice.family))];
  return (
    <>
      <div class="search" hidden={choices.length < SEARCH_FROM}>
        <Icon name="search" />
        <input
          class="input"
          type="text"
          inputMode="search"
          placeholder="搜索模型名称或规格"
          aria-label="搜索模型名称或规格"
          value={props.query}
          onInput={event => props.search(event.currentTarget.value)}
        />
      </div>
      <div class="families" role="group" aria-label="模型系列">
        {families.map(name => (
          <button key={name} type="button" aria-pressed={name === family} onClick={() => props.filter(name)}>
            <span>{name || ALL}</span>
            <span class="number">{matching.filter(choice => !name || choice.family === name).length}</span>
          </button>
        ))}
      </div>
      <div class="models">
        <h3 aria-live="polite">{`${family || ALL} · ${shown.length}`}</h3>
        {shown.map(choice => (
          <button
            key={choice.choiceKey}
            type="button"
            aria-pressed={props.chosen(choice)}
            disabled={choice.disabled}
            title={tooltip(choice)}
            onClick={() => props.choose(choice)}
          >
            <span>{props.chosen(choice) ? `${choice.name} ✓` : choice.name}</span>
            <span class="number">{choice.disabled ? '暂不可用' : priceText(choice)}</span>
          </button>
        ))}
        {!shown.length && <p>没有匹配的模型，试试其他系列或关键词。</p>}
      </div>
    </>
  );
}

/**
 * Renders into the same popover each time, so Preact updates the existing elements and the search
 * field keeps its focus while the user types. Does nothing before the popover is built.
 */
function draw(one: Picker, select: HTMLSelectElement): void {
  if (!one.popover) return;
  const choices = choicesIn(select);
  // A reload can remove the family that was being shown. Without this reset the list would be
  // empty with no family button pressed.
  if (!choices.some(choice => choice.family === one.family)) one.family = '';
  // Stores the change first and then draws, as `draw` reads everything from `one`. A search also
  // clears the family, so that it covers all models.
  const again = (change: Partial<Picker>) => draw(Object.assign(one, change), select);
  render(
    <Panel
      choices={choices}
      chosen={choice => isChosen(choice, select)}
      family={one.family}
      query={one.query}
      filter={family => again({ family })}
      search={query => again({ query, family: '' })}
      choose={choice => choose(one, select, choice)}
    />,
    one.popover,
  );
  // Recorded after each draw, so that the next `sync` finds nothing to do unless something has
  // changed since.
  one.drawn = signatureOf(select, choices);
  placeAt(one.popover, one.trigger, PLACEMENT);
}

/**
 * Checks the select again, because the option may have been removed or disabled after the card was
 * drawn. In that case nothing changes and the popover stays open.
 */
function choose(one: Picker, select: HTMLSelectElement, choice: Choice): void {
  const option = [...select.options].find(entry => entry.value === choice.id);
  if (select.disabled || !option || option.disabled) return;
  if (!isChosen(choice, select)) {
    // Stored before the event is sent, so that a listener that reads the stored resolution finds
    // the new one.
    storageSet(storedKeys.videoResolution(choice.id), choice.resolution);
    select.value = choice.id;
    // Setting `value` from a script sends no `change` event. It is sent even if only the
    // resolution differs and the model's value stays the same.
    select.dispatchEvent(new Event('change', { bubbles: true }));
  }
  DaveduVideoModelPicker.sync();
  one.popover?.hidePopover();
  one.trigger.focus();
}

const PLACEMENT = { width: 480, maxHeight: 320 };

/**
 * Runs once for each picker, at the first opening. After that the popover is only hidden, and its
 * listeners on the document and window stay, which is why they check `isOpen` first.
 */
function buildPopover(one: Picker): HTMLElement {
  const popover = document.createElement('div');
  popover.className = 'model-picker';
  popover.popover = 'auto';
  popover.role = 'group';
  popover.ariaLabel = '快速选择模型';
  popover.addEventListener('keydown', event => moveFocus(event, one));
  // Follows the real state, so the attribute is also right when the browser closes the popover.
  popover.addEventListener('toggle', () => one.trigger.setAttribute('aria-expanded', String(isOpen(one))));

  // The trigger counts as inside. Otherwise a press on it would close the popover here before the
  // trigger's own handlers could decide.
  const isInside = (target: EventTarget | null) =>
    target instanceof Node && (popover.contains(target) || one.trigger.contains(target));
  const leave = (event: Event) => {
    if (isOpen(one) && !isInside(event.target)) popover.hidePopover();
  };
  // Listens in the capture phase because `scroll` events of elements don't bubble. Scrolling the
  // popover's own list has a target inside it and leaves it open; scrolling the page closes it.
  for (const type of ['pointerdown', 'focusin', 'scroll']) document.addEventListener(type, leave, true);
  window.addEventListener('resize', () => isOpen(one) && popover.hidePopover());
  document.body.append(popover);
  return popover;
}

function moveFocus(event: KeyboardEvent, one: Picker): void {
  if (event.key === 'Escape') {
    event.preventDefault();
    one.popover?.hidePopover();
    one.trigger.focus();
    return;
  }
  const focused = document.activeElement;
  // Arrow keys stay within one column. In the search field there is no column, so `at` is -1 and
  // the keys keep their usual effect on the text.
  const column = focused?.closest('.families, .models');
  const stops = [...(column?.querySelectorAll<HTMLButtonElement>('button:enabled') ?? [])];
  const at = stops.indexOf(focused as HTMLButtonElement);
  // Wraps at both ends: with 5 buttons, down from index 4 gives 5 % 5 = 0, and up from index 0
  // gives `at(-1)`, the last one.
  const next = {
    ArrowDown: stops[(at + 1) % stops.length],
    ArrowUp: stops.at(at - 1),
    Home: stops[0],
    End: stops.at(-1),
  }[event.key];
  if (at < 0 || !next) return;
  event.preventDefault();
  next.focus();
}

function open(one: Picker): void {
  const select = modelSelect();
  if (!select || select.disabled) return;
  one.popover ??= buildPopover(one);
  const chosen = choicesIn(select).find(choice => isChosen(choice, select));
  // Each opening starts without a search and with the family of the chosen model, so that its card
  // is among those shown.
  Object.assign(one, { query: '', family: chosen?.family ?? '' });
  draw(one, select);
  one.popover.showPopover();
  // Placed again after showing, since a closed popover isn't laid out and has no size until then.
  placeAt(one.popover, one.trigger, PLACEMENT);
  const card = '.models button:enabled';
  // Focus goes to the chosen card, else to the first usable card, else to the search field.
  const start =
    one.popover.querySelector<HTMLElement>(`${card}[aria-pressed="true"]`) ??
    one.popover.querySelector<HTMLElement>(card) ??
    one.popover.querySelector<HTMLElement>('input');
  start?.focus();
}

function createPicker(select: HTMLSelectElement): Picker {
  const trigger = document.createElement('button');
  const one: Picker = { trigger, popover: null, family: '', query: '', drawn: '', wasOpen: false };
  trigger.type = 'button';
  trigger.className = 'input model-trigger';
  trigger.ariaHasPopup = 'true';
  trigger.setAttribute('aria-expanded', 'false');
  // Runs before the browser's own closing, so it still sees the state from before the press. The
  // click handler needs it to avoid opening the popover again at once.
  trigger.addEventListener('pointerdown', () => {
    one.wasOpen = isOpen(one);
  });
  trigger.addEventListener('click', event => {
    // A click by keyboard has no pointer that could have closed the popover before.
    const closes = isOpen(one) || (event.detail > 0 && one.wasOpen);
    if (closes) one.popover?.hidePopover();
    else open(one);
  });
  trigger.addEventListener('keydown', event => {
    if (event.key !== 'ArrowDown') return;
    event.preventDefault();
    open(one);
  });
  // Hidden but left in the page, because it still holds the value and sends the `change` events
  // that keep the button up to date.
  select.hidden = true;
  select.after(trigger);
  select.addEventListener('change', () => DaveduVideoModelPicker.sync());
  return one;
}

/**
 * Can be called at any time and any number of times: it does nothing without the select, and draws
 * only what differs.
 */
export const DaveduVideoModelPicker = {
  /** Updates the button and an open popover after a change of the select. */
  sync(): void {
    const select = modelSelect();
    if (!select) return;
    if (!picker?.trigger.isConnected) picker = createPicker(select);
    const one = picker;
    const choices = choicesIn(select);
    const text =
      videoModels.modelsLoading && select.disabled
        ? '正在加载模型…'
        : choices.find(choice => isChosen(choice, select))?.name || select.selectedOptions[0]?.text || '选择模型';
    one.trigger.disabled = select.disabled;
    // The title doubles as a record of the text last drawn, so an unchanged button isn't rendered
    // again.
    if (one.trigger.title !== text) {
      one.trigger.title = text;
      one.trigger.ariaLabel = `选择模型：${text}`;
      render(
        <>
          <span class="one-line">{text}</span>
          <Icon name="chevron-down" />
        </>,
        one.trigger,
      );
    }
    // A closed popover needs no update, because `open` draws it afresh.
    if (!isOpen(one)) return;
    if (select.disabled) one.popover?.hidePopover();
    else if (one.drawn !== signatureOf(select, choices)) draw(one, select);
  },
};

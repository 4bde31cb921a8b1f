/*
 * Drives the guards through a fake window: the tests emit its events by hand, answer as the page
 * through a stored channel listener, and read the outcome from spies, the recorded dialogs and the
 * shared leaving state. Fake timers replace the clock, so the wait for the page's exit dialog ends
 * when a test advances time. The async advance also lets pending promise steps finish before the
 * expectations run.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { installGuards } from './guards.ts';
import { createLeaving } from './leaving.ts';
import { Signals } from './signals.ts';
import type { MessageBox } from './types.ts';
import type { InnerEvents } from './window.ts';

const ORIGIN = 'https://cloud.test';
/**
 * Indexes into the buttons of the system exit dialog; 1 would minimize.
 */
const CONTINUE_WORK = 0;
const EXIT = 2;

/**
 * `pressed` is the button index that a system dialog returns at once; an Error makes the dialog
 * fail instead.
 */
function setUp(pressed: number | Error) {
  const events = new Signals<InnerEvents>();
  const listeners = new Map<string, (value: unknown) => void>();
  // The fake window reads this again at each call, so a test can change it after the guards are
  // installed.
  const state = { url: `${ORIGIN}/`, responsive: true };
  const asked: MessageBox[] = [];
  const leaving = createLeaving();
  const spies = {
    minimize: vi.fn(),
    open: vi.fn(async () => {}),
    load: vi.fn(async () => {}),
    quit: vi.fn(),
    push: vi.fn(),
    external: vi.fn(async () => {}),
    run: vi.fn(async () => undefined),
  };
  installGuards({
    window: {
      on: (event, listener) => events.on(event, listener),
      url: () => state.url,
      isResponsive: () => state.responsive,
      run: spies.run,
      minimize: spies.minimize,
      open: spies.open,
      reload: async () => {},
      toggleFullScreen: () => {},
      zoom: () => {},
    },
    origin: ORIGIN,
    leaving,
    channels: { handle: () => {}, listen: (channel, on) => void listeners.set(channel, on), push: spies.push },
    dialogs: {
      message: async box => {
        asked.push(box);
        if (pressed instanceof Error) throw pressed;
        return pressed;
      },
      chooseFolder: async () => '',
      chooseFile: async () => '',
      saveFile: async () => '',
    },
    loadWorkspace: spies.load,
    openExternal: spies.external,
    confirmRefresh: async () => {},
    popUpMenu: () => {},
    download: async () => {},
    quit: spies.quit,
  });
  return {
    ...spies,
    events,
    state,
    asked,
    leaving,
    respond: (answer: unknown) => listeners.get('desktop:exit-response')?.(answer),
  };
}

beforeEach(() => void vi.useFakeTimers());

it('lets the page ask before the window closes, and asks again after "继续创作"', async () => {
  const { events, push, respond, leaving, quit, asked } = setUp(EXIT);
  // No close request is pending, so this answer must be ignored.
  respond('exit');
  expect(quit).not.toHaveBeenCalled();

  for (let round = 1; round <= 2; round++) {
    events.emit('close-request');
    // Stops the 3000 ms timer, which is why ten seconds can pass without a system dialog.
    events.emit('message', { type: 'exit-shown' }, true);
    await vi.advanceTimersByTimeAsync(10_000);
    expect(push).toHaveBeenCalledTimes(round);
    respond('continue');
    expect(leaving.closing).toBe(false);
  }
  expect(asked).toEqual([]);
  events.emit('close-request');
  respond('exit');
  expect(leaving.exiting).toBe(true);
  expect(quit).toHaveBeenCalledOnce();
});

it.each<[string, (test: ReturnType<typeof setUp>) => void]>([
  ['hangs', ({ state }) => void (state.responsive = false)],
  ['does not open its dialog in time', () => {}],
  ['showed its dialog earlier and no longer answers', ({ leaving }) => void (leaving.closing = true)],
])('asks with a system dialog when the page %s', async (_how, prepare) => {
  const test = setUp(EXIT);
  prepare(test);
  test.events.emit('close-request');
  // The repeated request must not add a dialog: it finds the open one or restarts the timer.
  // Advancing 3100 ms goes just past the default wait.
  test.events.emit('close-request');
  await vi.advanceTimersByTimeAsync(3100);
  expect(test.asked).toHaveLength(1);
  expect(test.asked[0]).toMatchObject({ title: '要退出Rezove DA 吗？', buttons: ['继续创作', '最小化', '退出软件'] });
  expect(test.quit).toHaveBeenCalledOnce();
});

it("accepts the page's answer even if its dialog came after the system dialog was answered", async () => {
  const { events, respond, quit } = setUp(CONTINUE_WORK);
  events.emit('close-request');
  await vi.advanceTimersByTimeAsync(3100);
  expect(quit).not.toHaveBeenCalled();
  // The system dialog's answer had reset `closing` to false, so the page's answer would be
  // ignored. This late message sets it to true again.
  events.emit('message', { type: 'exit-shown' }, true);
  respond('exit');
  expect(quit).toHaveBeenCalledOnce();
});

it('opens a lost window again if the user wants to continue, and quits if no dialog can be shown', async () => {
  const going = setUp(CONTINUE_WORK);
  // A trusted address is kept for the reopened window; another one would lead to the start page.
  going.state.url = `${ORIGIN}/image`;
  going.events.emit('lost');
  await vi.advanceTimersByTimeAsync(1);
  expect(going.open).toHaveBeenCalledOnce();
  expect(going.load).toHaveBeenCalledWith(`${ORIGIN}/image`);
  expect(going.quit).not.toHaveBeenCalled();

  // The rejected dialog turns into the answer "exit", so the window isn't opened again.
  const mute = setUp(new Error('no dialogs here'));
  mute.events.emit('lost');
  await vi.advanceTimersByTimeAsync(1);
  expect(mute.quit).toHaveBeenCalledOnce();
});

it.each([`${ORIGIN}/api/user/tasks/t/content`, 'chrome-error://chromewebdata/'])('returns from %s without asking', url => {
  const { events, state, load, push } = setUp(EXIT);
  state.url = url;
  events.emit('close-request');
  events.emit('message', { type: 'key', action: 'refresh' }, false);
  // One load comes from the close request, the other from the refresh key.
  expect(load.mock.calls).toEqual([[`${ORIGIN}/`], [`${ORIGIN}/`]]);
  expect(push).not.toHaveBeenCalled();
});

it.each([
  [0, 0],
  [1, 1],
])('tells the user that a page hangs; button %i quits %i times', async (pressed, quits) => {
  const { events, asked, quit } = setUp(pressed);
  events.emit('stuck');
  await vi.advanceTimersByTimeAsync(1);
  expect(asked).toMatchObject([{ title: '页面暂时没有响应', buttons: ['继续等待', '退出软件'] }]);
  expect(quit).toHaveBeenCalledTimes(quits);
});

it('stops reloading a page that keeps crashing', () => {
  const { events, load } = setUp(EXIT);
  // The fake clock stands still, so all six crashes fall within the same 60 seconds: crashes 1 to
  // 3 reload, and from the fourth on the count exceeds the limit.
  for (let crash = 0; crash < 6; crash++) events.emit('gone', { reason: 'crashed', exitCode: 5 });
  expect(load).toHaveBeenCalledTimes(3);
});

// Pictures are recognised before the frame is checked, so a subframe can still open a preview,
// while its foreign address is ignored.
it.each([
  ['https://elsewhere.test/', true, 'external'],
  ['https://elsewhere.test/', false, 'nothing'],
  [`${ORIGIN}/image`, true, 'load'],
  [`${ORIGIN}/picture.png`, false, 'run'],
] as const)('answers a navigation to %s (main frame: %s) with the action "%s"', (url, main, outcome) => {
  const test = setUp(EXIT);
  test.events.emit('message', { type: 'navigate', url, main, reload: false }, main);
  for (const way of ['external', 'load', 'run'] as const) expect(test[way]).toHaveBeenCalledTimes(way === outcome ? 1 : 0);
});

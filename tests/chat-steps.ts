// What a user does on the chat page.
import type { Frame } from 'puppeteer-core';
import type { AssistantConversation } from '../app/ui/chat/assistant/conversation.ts';
import { enter } from './fields.ts';
import type { App } from './harness.ts';
import { press } from './script-steps.ts';

export { enter as write };

export const DRAFT_FIELD = '[data-assistant-field="draft"]';
export const TURN = { method: 'POST', path: '/api/script-assets/storyboard' };

/** If `name` is given, the project is created first. */
export async function openChat(app: App, id: string, name?: string): Promise<Frame> {
  if (name) await app.request('POST', '/api/library/projects', { id, name });
  return openChatAt(app, `/chat?project=${id}`);
}

export async function openChatAt(app: App, address: string): Promise<Frame> {
  await app.page.evaluate(url => window.RozudovuWorkspaceHost?.navigate(url), address);
  const page = await app.page.waitForFrame(frame => frame !== app.page.mainFrame() && frame.url().endsWith(address));
  await ready(page);
  return page;
}

/** Waits until the conversation has loaded its model. While it loads, the page sends requests of its own. */
export const ready = (page: Frame): Promise<unknown> => page.waitForSelector('#chatModel:not([aria-label$="：选择模型"])');

export const replies = (page: Frame): Promise<string[]> =>
  page.$$eval('.reply', all => all.map(reply => reply.textContent ?? ''));

/** Presses something that leads to a further reply, and gives that reply's text. */
export async function replyTo(page: Frame, selector: string, text = ''): Promise<string> {
  const answered = () => page.$$eval('.reply .took', all => all.length);
  const before = await answered();
  await press(page, selector, text);
  const hasCome = (count: number) =>
    document.querySelectorAll('.reply .took').length > count && !document.querySelector('.activity');
  await page.waitForFunction(hasCome, { polling: 30 }, before).catch(async () => {
    throw new Error(`No reply came: ${await page.$eval('.log .status', line => line.textContent)}`);
  });
  return (await replies(page)).at(-1) ?? '';
}

export async function ask(page: Frame, question: string): Promise<string> {
  await enter(page, DRAFT_FIELD, question);
  return replyTo(page, '#chatSend');
}

/** The turns that reached the cloud, in order. */
export const sentTurns = (app: App) =>
  app.cloud.log.find(TURN).flatMap(entry => {
    const body = entry.body as { action: string; requestId: string; projectId: string; modelId: string; text: string };
    return body.action === 'creative' ? [{ ...entry, body }] : [];
  });

/** The document of the conversation that was changed last. */
export const latestConversation = (page: Frame): Promise<AssistantConversation> =>
  page.evaluate(() => {
    const { threads } = JSON.parse(localStorage.getItem('davedu-chat-index-v1:demo') ?? '');
    return JSON.parse(localStorage.getItem(`davedu-chat-v1:demo:${threads[0].id}`) ?? '{}');
  });

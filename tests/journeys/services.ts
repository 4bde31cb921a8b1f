// Announcements, customer service, the gallery of models, and the API view.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { client } from '../../cloud/test-client.ts';
import { openProject, PROJECT, press, says } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

export default {
  title: 'An announcement opens until the user reads or mutes it; customer service and the model gallery work',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const operator = await client(app.cloud, 'operator');
    // Sends the same content each time, so the second announcement differs from the first in its
    // title alone. That has to be enough to open the dialog again for a user who muted the first.
    const announce = (title: string) =>
      operator.send('PUT', '/api/admin/announcement', { enabled: true, title, content: '今晚维护' });
    const picture = readFileSync(new URL('../../cloud/media/hat.jpg', import.meta.url), 'base64');
    await operator.send('PUT', '/api/admin/customer-service', { serviceQr: `data:image/jpeg;base64,${picture}` });
    await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    await announce('维护通知');

    let page = await openProject(app);
    await page.waitForSelector('#announcementDialog[open]');
    // Escape closes the dialog without muting or reading, so it must be open again at the next
    // visit, where the mute button is pressed.
    await app.page.keyboard.press('Escape');
    page = await openProject(app);
    await press(page, '#announcementDialog[open] #announcementMuteBtn');
    page = await openProject(app);
    // The title and the unread mark are awaited first, because they show that the announcement has
    // arrived. Checked too early, the dialog would be missing in any case and the next check would
    // prove nothing.
    await says(page, '#announcementDialogTitle', '维护通知');
    await page.waitForSelector('#announcementUnread:not([hidden])');
    assert.equal(await page.$('#announcementDialog[open]'), null);
    await announce('新模型上线');
    page = await openProject(app);
    await press(page, '#announcementDialog[open] #announcementReadBtn');
    page = await openProject(app);
    await says(page, '#announcementDialogTitle', '新模型上线');
    // Reading goes further than muting: the unread mark has to disappear as well, while it stayed
    // after the mute.
    assert.equal(await page.$('#announcementDialog[open], #announcementUnread:not([hidden])'), null);
    tell('an announcement did not open again after the user had muted it or read it');

    await page.click('#customerServiceBtn');
    await page.waitForSelector('.contact .code', { visible: true });
    await says(page, '#customerServiceDialog', '使用微信扫描二维码添加客服');
    await press(page, '#customerServiceDialog > .close');

    page = await app.open('/#models');
    await press(page, '.gallery-bar ::-p-text(视频参考)');
    // The filter has to leave exactly one model, so the card that is read and pressed next can't
    // be a wrong one.
    await says(page, '#studioModelsView > header', '显示 1 /');
    const name = await page.$eval('.model-card h3', heading => heading.textContent);
    await press(page, '.model-card ::-p-text(使用此模型)');
    await page.waitForSelector('#studioProjectsView', { visible: true });
    page = await app.open(`/?project=${PROJECT}#generate`);
    // The composer is opened separately, and its model button must show the name that was read
    // from the gallery.
    await says(page, '.model-trigger', name);
    tell(`the gallery's one model with video references, ${name}, was chosen for the composer`);

    page = await app.open('/#api');
    await page.waitForSelector('#apiKeyPanel', { visible: true });
    // Changes the account directly in the cloud, so the page isn't told. The focus event below, as
    // when a user returns to the window, makes it look again.
    app.cloud.inside.accounts.accounts.patch('demo', { apiAccess: false });
    await page.evaluate(() => window.dispatchEvent(new Event('focus')));
    // The entry to the API view is hidden, and the user lands in the services view instead of on a
    // blank page.
    await page.waitForSelector('#studioServicesView [data-api-access-entry][hidden]');
    await page.waitForSelector('#studioServicesView', { visible: true });
    tell('when the account lost its API access, the page left the API view');
  },
} satisfies Journey;

import assert from 'node:assert/strict';
import type { Journey } from '../journey.ts';

/** Where each tour ends. */
const TOURS = {
  workflow: '/novel-script.html?project=demo-starlight',
  image: '/image.html?project=demo-starlight',
  assets: '/novel-script.html?project=demo-starlight',
  editing: '/auto-edit/materials',
  team: '/agent',
  billing: '/billing',
  account: '/',
  video: '/?project=demo-starlight#generate',
};

export default {
  title: 'The demonstration leads through the workbench, and shows a failure that costs nothing',
  async run({ start, tell }) {
    const app = await start({ env: { DAVEDU_DEV: '1', DAVEDU_DEMO: '1' }, cloud: { sampleWorks: true } });
    const { page } = app;
    const closed = () => page.waitForFunction(() => !document.querySelector('dialog[open]'));
    const guide = async () => {
      if (!(await page.$('#demoGuide'))) await page.click('#demoBar button');
      await page.waitForSelector('#demoGuide[open]');
    };
    const says = (words: string) =>
      page.waitForFunction(words => document.getElementById('demoStatus')?.textContent?.includes(words), {}, words);
    const press = (label: string) => page.locator(`#demoGuide ::-p-text(${label})`).click();

    await page.waitForSelector('#demoGuide[open]');
    assert.equal((await app.request('GET', '/auth/me')).body.user.username, 'demo');
    app.desktop.answer('选择剪映草稿目录', app.home);
    await press('样片导出剪映（本地）');
    await says('已保存 3 个视频到');
    tell('opened signed in; three sample clips went through the export');

    for (const [tour, address] of Object.entries(TOURS)) {
      await guide();
      await page.click(`[data-demo-tour="${tour}"]`);
      await closed();
      assert.equal(await page.evaluate(() => location.pathname + location.search + location.hash), address);
      if (tour === 'workflow') await (await app.frame('novelScript')).waitForSelector('article.shot');
      if (tour === 'assets') await (await app.frame('novelScript')).waitForSelector('article.asset');
      if (tour === 'team') await (await app.frame('agent')).waitForSelector('::-p-text(创建员工子账号)');
      if (tour === 'editing') await (await app.frame('editing')).waitForSelector('#autoEditList .clip');
      if (tour !== 'account') continue;
      const video = await app.frame('video');
      await video.waitForSelector('#configModal[open]');
      await page.keyboard.press('Escape');
      await video.waitForSelector('#configModal:not([open])');
    }
    tell(`${Object.keys(TOURS).length} tours, each at its page`);

    await guide();
    await press('让下一条视频模拟失败');
    await says('下一条视频会模拟失败');
    await page.keyboard.press('Escape');
    await closed();
    const video = await app.frame('video');
    await video.waitForSelector('.model-trigger:enabled');
    await video.click('.model-trigger');
    await (await video.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    assert.match(await video.$eval('#editor', editor => editor.textContent ?? ''), /^夜色落进竹林/);
    await (await video.waitForSelector('#generateBtn:enabled'))?.click();
    // Some sample videos are shown as failed from the start. So wait for the order before looking for a failed card.
    await app.until(() => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' }).length > 0);
    await video.waitForSelector('#taskList .badge.fail');
    await video.waitForFunction(() => document.querySelector('#creditText')?.textContent === '500');
    assert.equal(app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' }).length, 1);
    tell('the prompt of the tour was submitted once, failed as announced, and all credits came back');
  },
} satisfies Journey;

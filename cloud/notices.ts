/*
 * Answers the requests that read and save one announcement and two QR code images. The open routes
 * only read; the admin routes read and save. Both kinds go through the same small helpers, which
 * look in the state's tables on each call, so a saved change shows in the next answer. The
 * announcement is a single record under 'current', while each image has a record under its own
 * name.
 */
import QRCode from 'qrcode';
import { Refusal, type Route, text } from './core/http.ts';
import type { Cloud } from './index.ts';

interface Announcement {
  enabled: boolean;
  title: string;
  content: string;
  updatedAt: string;
}

/**
 * Checks only the form of the data URL and its declared type; the image itself isn't decoded.
 */
const CODE_IMAGE = /^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/]+={0,2}$/;

export const noticeRoutes = (cloud: Cloud): Route[] => {
  const announcements = cloud.state.table<Announcement>('announcements');
  const contacts = cloud.state.table<{ image: string }>('contacts');
  const announcement = () => announcements.get('current') ?? { enabled: false, title: '', content: '', updatedAt: '' };
  // Undefined means that no image was saved, and '' that it was removed. The `??` in
  // customerService relies on this difference: '' stays, so a removed code doesn't come back.
  const contact = (name: string) => contacts.get(name)?.image;
  /** Customer service has a QR code from the start, but an administrator can remove it. */
  const customerService = async () => ({
    serviceQr: contact('serviceQr') ?? (await QRCode.toDataURL('https://davedu.example/service')),
    groupQr: contact('groupQr') ?? '',
  });
  const supported = { serviceQrSupported: true, groupQrSupported: true };

  return [
    { method: 'GET', path: '/api/announcement', access: 'open', answer: () => ({ announcement: announcement() }) },
    {
      method: 'GET',
      path: '/api/customer-service',
      access: 'open',
      answer: async () => ({ customerService: await customerService() }),
    },
    { method: 'GET', path: '/api/admin/announcement', access: 'admin', answer: () => ({ announcement: announcement() }) },
    {
      method: 'PUT',
      path: '/api/admin/announcement',
      access: 'admin',
      answer(call) {
        const { title, content, enabled } = call.body;
        if (text(title, 200).length > 120 || text(content, 6000).length > 5000)
          throw new Refusal(400, '公告内容过长', { code: 'invalid_input' });
        // Pages remember the time of the last notice that the user has read, so every saved notice needs a new time.
        const last = Date.parse(announcement().updatedAt) || 0;
        // A notice saved in the same millisecond as the last one, or after the clock went back,
        // gets the last time plus 1 ms. Before the first notice `last` is 0, so the clock decides.
        const updatedAt = new Date(Math.max(cloud.clock.now(), last + 1)).toISOString();
        return {
          announcement: announcements.set('current', {
            enabled: enabled === true,
            title: text(title),
            content: text(content),
            updatedAt,
          }),
        };
      },
    },
    {
      method: 'GET',
      path: '/api/admin/customer-service',
      access: 'admin',
      answer: async () => ({ customerService: { ...(await customerService()), ...supported } }),
    },
    {
      method: 'PUT',
      path: '/api/admin/customer-service',
      access: 'admin',
      async answer(call) {
        // A name missing from the body keeps its image. An empty string skips the pattern and is
        // stored, which removes the code.
        for (const name of ['serviceQr', 'groupQr']) {
          const image = call.body[name];
          if (image === undefined) continue;
          if (typeof image !== 'string' || image.length > 700_000 || (image && !CODE_IMAGE.test(image)))
            throw new Refusal(400, '请上传 PNG、JPG 或 WebP 二维码图片', { code: 'invalid_input' });
          contacts.set(name, { image });
        }
        return { customerService: { ...(await customerService()), ...supported } };
      },
    },
  ];
};

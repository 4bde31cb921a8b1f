export function syncAnnouncementAccount(): void {}
export function maybeShowAnnouncement(): void {}

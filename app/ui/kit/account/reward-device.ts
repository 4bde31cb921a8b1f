// The id that sign-in and rewards send to the cloud for this installation, and the code in a pasted invitation.
import { Failure } from '../../../rules/failure.ts';
import { isInvitationCode } from '../../../rules/invitation.ts';
import { publish } from '../publish.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';

export const rewardDevice = Object.freeze({
  /** Created once for each installation. Fails when it can't be stored: an id that changes every time identifies nothing. */
  id(): string {
    const known = localStorage.getItem(storedKeys.rewardDevice);
    if (known) return known;
    const made = crypto.randomUUID();
    localStorage.setItem(storedKeys.rewardDevice, made);
    return made;
  },
  /** Accepts a whole invitation link or only its code. Returns the code, or an empty text for an empty text. */
  referral(value: string): string {
    const text = value.trim();
    if (!text) return '';
    const isLink = text.includes('://') && URL.canParse(text);
    const code = isLink ? (new URL(text).searchParams.get('ref') ?? '') : text;
    if (!isInvitationCode(code)) throw new Failure('请粘贴完整邀请链接或 32 位邀请码');
    return code;
  },
});

declare global {
  interface PageGlobals {
    DaveduRewardDevice?: typeof rewardDevice;
  }
}

/** Publishes `rewardDevice`, and copies the code of an invitation link into the page's registration form. */
export function installRewardDevice(): void {
  publish('DaveduRewardDevice', rewardDevice);
  const code = new URLSearchParams(location.search).get('ref') ?? '';
  const field = document.getElementById('authReferralInput');
  if (isInvitationCode(code) && field instanceof HTMLInputElement) field.value = code;
}

export const isInvitationCode = (value: unknown): value is string => typeof value === 'string' && /^[0-9a-f]{32}$/.test(value);

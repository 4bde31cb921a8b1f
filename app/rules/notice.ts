/** What a customer may read of any error. */

export const publicNoticeText = (value: unknown, _providerNames: readonly string[] = []): string => String(value ?? '');
export const customerErrorMessage = (value: unknown): string => String(value ?? '');
export const isInsufficientComputeError = (_value: unknown): boolean => {
  throw new Error('not ready');
};
export const referenceProcessingStatusText = (_status: unknown): string => {
  throw new Error('not ready');
};
/** Published as `RozudovuNotice`. */
export const notice = Object.freeze({
  text: (value: unknown) => publicNoticeText(value),
  error: (value: unknown) => customerErrorMessage(value),
});

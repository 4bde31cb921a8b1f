/** The numbers and words of the public video API that the service, its description and its documentation must agree on. */

/** Samples use this in place of the reader's own site. No host can have this name. */
export const PLACEHOLDER_ORIGIN = 'https://your-site.invalid';

export const API_LIMITS = {
  creationBytes: 1_048_576,
  uploadBytes: 314_572_800,
  promptLength: 10_000,
  longestDuration: 30,
  /** An account may send this many read requests in a minute, and as many write requests. */
  perMinute: 120,
  pendingRetrySeconds: 20,
} as const;

export const IDEMPOTENCY_KEY = /^[A-Za-z0-9._:-]{8,128}$/;
export const IMAGE_DATA_URL = /^data:image\/(png|jpe?g|gif|webp|avif);base64,/;
export const IMAGE_TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp', 'image/avif'];
export const MEDIA_TYPES = ['reference_image', 'reference_voice', 'reference_video'];
export const EXPOSED_HEADERS =
  'Content-Length, Content-Range, Accept-Ranges, Content-Type, Content-Disposition, ETag, Last-Modified';

export const UPLOAD_ERRORS = {
  invalid_upload: { status: 400, message: '上传字段不正确、缺少文件或 dataUrl 无效' },
  invalid_api_key: { status: 401, message: 'API Key 无效、已删除或未启用' },
  method_not_allowed: { status: 405, message: '此接口仅支持 POST' },
  image_too_large: { status: 413, message: '图片或请求体超过大小上限' },
  unsupported_image: { status: 415, message: '图片格式或上传 Content-Type 不支持' },
  rate_limit_exceeded: { status: 429, message: '请求过于频繁，请等待 Retry-After 后重试' },
  storage_unavailable: { status: 503, message: '图片存储暂时不可用' },
} as const;

import { Failure } from '../../rules/failure.ts';

/** The bytes as an address that holds them all, for records that outlive the page. */
export const dataUrlOf = (data: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Failure('文件读取失败', { cause: reader.error }));
    reader.readAsDataURL(data);
  });

/** The browser's own way, which is many times faster than ours and leaves the page free meanwhile. */
export const base64Of = async (data: Blob): Promise<string> => (data.size ? (await dataUrlOf(data)).replace(/^[^,]*,/, '') : '');

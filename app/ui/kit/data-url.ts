import { Failure } from '../../rules/failure.ts';

/** Unlike an object URL, a data URL can be stored: it still works after the page has closed. */
export const dataUrlOf = (data: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Failure('文件读取失败', { cause: reader.error }));
    reader.readAsDataURL(data);
  });

/** Uses the browser's own conversion, which is many times faster than one in JavaScript and doesn't block the page. */
export const base64Of = async (data: Blob): Promise<string> => (data.size ? (await dataUrlOf(data)).replace(/^[^,]*,/, '') : '');

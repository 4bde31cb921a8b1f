import { isDiskFull } from '../disk/record-file.ts';
import { Failure, messageOf } from '../rules/failure.ts';
import { diagnosticOf, type NetworkFailure, networkFailure } from './network-failure.ts';

const DENIED = '没有访问权限，或文件正被其他程序占用，请检查后重试';
const MISSING = '找不到文件或文件夹，可能已被移动，或所在的磁盘已断开';

const TEXTS: Readonly<Record<string, string>> = {
  EACCES: DENIED,
  EPERM: DENIED,
  EBUSY: DENIED,
  EROFS: '磁盘只能读取，不能写入，请选择其他位置',
  ENOENT: MISSING,
  ENOTDIR: MISSING,
  ENODEV: MISSING,
  ENXIO: MISSING,
  EEXIST: '这里已有同名的文件或文件夹，请移走或改名后重试',
};

const networkMessage = ({ reason }: Pick<NetworkFailure, 'reason'>) => `${reason}，请检查网络后重试`;

/** The text that a user reads about a failure of the disk or the network. Node's own texts are English and name internal paths. */
export function userMessageOf(error: unknown, fallback = ''): string {
  if (error instanceof Failure) return messageOf(error, fallback);
  if (isDiskFull(error)) return '保存位置空间不足，请腾出空间后重试';
  const diagnostic = diagnosticOf(error);
  if (diagnostic) return networkMessage(diagnostic);
  const { syscall, code = '' } = (error ?? {}) as NodeJS.ErrnoException;
  if (!syscall) return messageOf(error, fallback);
  const network = networkFailure(error);
  return TEXTS[code] ?? (network.category === 'unknown' ? '磁盘读写出错，请检查保存位置后重试' : networkMessage(network));
}

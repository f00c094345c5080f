/** What the student is told when the client can't start. */
export const SENTENCES = {
  'no-browser': '浏览器无法启动，请安装最新版的 Edge 或 Chrome 浏览器，再重新启动软件哦',
  'disk-full': '磁盘空间不足，请清理磁盘后重新启动软件哦',
  'not-writable': '软件无法保存数据，请检查数据文件夹能否写入，再重新启动软件哦',
  held: '软件数据正被其他程序占用，请重启电脑后再打开软件哦',
  damaged: '软件文件已损坏，请重新安装软件哦',
  broken: '数据异常，请重新启动软件哦',
};
export type Reason = keyof typeof SENTENCES;

/** The reasons, by the system's error codes. */
export const REASONS_BY_CODE: Partial<Record<string, Reason>> = {
  ENOSPC: 'disk-full',
  EDQUOT: 'disk-full',
  EROFS: 'not-writable',
  EACCES: 'not-writable',
  EPERM: 'not-writable',
  EBUSY: 'held',
};

/** Whether a room may have its video drawn natively, below its pages. */

import { localData } from '../../base/store/local-data';
import { isMac } from '../../base/tools/environment';
import { runtimeConfig } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { grayControl } from '../../settings/gray-control';
import { windows } from '../../shell';
import { LocalDataKey, OSKAL_KEY } from '../../vocabulary';

/** The native media engine does not come with this client: no window can have its video drawn so. */
const mediaEngine = { checkD3DWindowExisted: (_window: { handle: number }) => 0 };

export function _isOpenD3D(engine = mediaEngine): boolean {
  const window = windows.focused();
  if (!window) return false;
  const handle = new Uint32Array(window.getNativeHandle().slice(0, 4).buffer)[0]!;
  const value = Number(engine.checkD3DWindowExisted({ handle }));
  apmTool._log2APMV2({ point: 'IS_SUPPORT_D3D', value });
  const hasFailed = localData.get(LocalDataKey.RENDER_D3D_EXCEPTION) === runtimeConfig.appVersionCode;
  const isOn = Boolean(grayControl.queryGrayConfig(OSKAL_KEY.PC_VIDEO_RENDER_D3D));
  return !isMac && isOn && !hasFailed && value === 1;
}

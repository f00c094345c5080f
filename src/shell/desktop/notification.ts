import { hasDisplay } from '../engine/display';
import { createAppleScriptCall, createWindowsApiCall, isInstalled, type ProgramCall } from './programs';

export function createNotificationCall(
  { title, body, icon = '' }: { title: string; body: string; icon?: string },
  appId: string,
): ProgramCall | null {
  if (process.platform === 'win32') return createWindowsApiCall('notify', appId, title, body);
  if (process.platform === 'darwin') {
    return createAppleScriptCall(
      'display notification (item 2 of argv) with title (item 1 of argv)',
      title,
      body,
    );
  }
  if (!hasDisplay() || !isInstalled('notify-send')) return null;
  return { program: 'notify-send', args: [...(icon ? [`--icon=${icon}`] : []), '--', title, body] };
}

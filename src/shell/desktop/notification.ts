import { hasDisplay } from '../engine/display';
import { appleScript, isInstalled, type ProgramCall, powershell } from './programs';

const WINDOWS_SCRIPT = `
Add-Type -AssemblyName System.Windows.Forms, System.Drawing
$n = New-Object Windows.Forms.NotifyIcon
$n.Text = $env:NOTE_APP
$n.Icon = if ($env:NOTE_ICON -like '*.ico') { New-Object Drawing.Icon $env:NOTE_ICON } else { [Drawing.SystemIcons]::Information }
$n.Visible = $true
$n.ShowBalloonTip(5000, $env:NOTE_TITLE, $env:NOTE_BODY, 'None')
Start-Sleep 6
$n.Dispose()`;

export function notificationCall(
  { title, body, icon = '' }: { title: string; body: string; icon?: string },
  app: string,
): ProgramCall | null {
  if (process.platform === 'win32') {
    return powershell(WINDOWS_SCRIPT, { NOTE_APP: app, NOTE_TITLE: title, NOTE_BODY: body, NOTE_ICON: icon });
  }
  if (process.platform === 'darwin') {
    return appleScript('display notification (item 2 of argv) with title (item 1 of argv)', title, body);
  }
  if (!hasDisplay() || !isInstalled('notify-send')) return null;
  return { program: 'notify-send', args: [...(icon ? [`--icon=${icon}`] : []), '--', title, body] };
}

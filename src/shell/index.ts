import { DesktopShell } from './shell';
import type { Shell } from './types';

/** The client's one shell. Nothing starts before `application.start`. */
export const shell: Shell = new DesktopShell();
export const { application, windows, messages, network, desktop, power, registry } = shell;

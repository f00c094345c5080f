/** Makes sure that this computer has a browser that the shell can drive; installs it with a font for Chinese texts. */
import { findBrowser } from '../src/shell/engine/find-browser';
import { installWithApt } from './system-packages';

export function ensureBrowser(): void {
  if (findBrowser()) return;
  console.log('No Chromium-family browser found.');
  if (!installWithApt('chromium', 'fonts-noto-cjk') || !findBrowser()) {
    console.error(
      'Please install Chromium (or a browser of its family), or name its program in the variable VELMORA_BROWSER.',
    );
    process.exit(1);
  }
}

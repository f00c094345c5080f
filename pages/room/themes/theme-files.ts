/** Files of a theme's folder, as pages show them. */
import type { RoomHost } from '../kernel/host';

interface Asset {
  u?: string;
  p?: string;
}
export interface VectorAnimation {
  assets?: Asset[];
  [member: string]: unknown;
}
type ThemeFileReader = Pick<RoomHost, 'invokeMethod'>;

/** The folder may hold characters that mean something in an address. */
const escapePath = (path: string) =>
  path.replace(/[%#?]/g, character => `%${character.charCodeAt(0).toString(16)}`);
/** A theme names files of its own folder only. */
const leavesFolder = (name: string) => name.split(/[\\/]/).includes('..');

export function toThemeFileAddress(folder: string, name: string): string {
  if (leavesFolder(name)) return '';
  // Begins a Windows path with "/": the drive would otherwise be taken for the address's host.
  const path = folder.replaceAll('\\', '/').replace(/^(?=[a-z]:)/i, '/');
  return escapePath(`file://${path}/${name}`);
}

/** The animation in a folder of its own, with its pictures beside it; undefined if there is none. */
export async function readAnimationFolder(
  folder: string,
  { invokeMethod }: ThemeFileReader,
): Promise<VectorAnimation | undefined> {
  if (leavesFolder(folder)) return undefined;
  const { content } = (await invokeMethod.fileReader(`${folder}/index.json`, {})) as { content?: string };
  const animation = content ? (JSON.parse(content) as VectorAnimation) : undefined;
  if (!animation?.assets) return undefined;
  const assets = animation.assets.map(asset =>
    asset.u ? { ...asset, p: toThemeFileAddress(folder, `${asset.u}${asset.p}`), u: '' } : asset,
  );
  return { ...animation, assets };
}

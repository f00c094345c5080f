import { build } from 'esbuild';

/** The text of one of the scripts in `src/bridge/scripts`, as the build makes it. */
export async function bundleBridge(name: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [`src/bridge/scripts/${name}.ts`],
    bundle: true,
    format: 'iife',
    target: 'chrome100',
    write: false,
  });
  return outputFiles[0]!.text;
}

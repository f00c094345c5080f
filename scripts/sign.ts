/**
 * `npm run sign -- <installer>`: writes `<installer>.sig`. Clients with a public key don't open an installer without it. The
 * version is taken from `runtime.json`.
 */
import { createHash, createPrivateKey, type KeyObject } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { CONFIG_PATH } from '../src/update/hot/resources';
import { publicKeyOf, signManifest } from '../src/update/signature';

interface Config {
  appVersionCode: string | number;
  keys?: { updates?: string };
}

/**
 * The private key, whose file `VELMORA_SIGNING_KEY` names. Nothing if clients with this configuration have no public key,
 * and so need no signatures. Fails if they would refuse what it signs.
 */
export async function readSigningKey({ keys }: Config): Promise<KeyObject | undefined> {
  const { VELMORA_SIGNING_KEY: keyPath } = process.env;
  const key = keyPath ? createPrivateKey(await readFile(keyPath)) : undefined;
  if ((key && publicKeyOf(key)) === (keys?.updates || undefined)) return key;
  throw new Error('VELMORA_SIGNING_KEY has to name the private half of "keys.updates" in runtime.json');
}

async function signInstaller(installerPath: string): Promise<void> {
  const config: Config = JSON.parse(await readFile(CONFIG_PATH, 'utf8'));
  const key = await readSigningKey(config);
  if (!key) throw new Error('runtime.json has no "keys.updates"');
  const sha256 = createHash('sha256')
    .update(await readFile(installerPath))
    .digest('hex');
  const manifest = signManifest({ sha256, appVersionCode: config.appVersionCode }, key);
  await writeFile(`${installerPath}.sig`, JSON.stringify(manifest));
}

if (process.argv[1]?.endsWith('sign.ts')) await signInstaller(process.argv[2]!);

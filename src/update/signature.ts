/**
 * Updates are programs. A client that has a public key runs only updates that were signed with the private key. The
 * signature covers a manifest, which has the digest of the update's content. It also has the version, so that nobody can
 * bring back an old one whose faults are known.
 */
import { createPublicKey, type KeyObject, sign, verify } from 'node:crypto';

export interface SignedManifest {
  appVersionCode?: string | number;
  /** Of the update's content, as hexadecimal text. */
  sha256?: string;
  /** Of all other fields, as base64 text. */
  signature?: string;
}

/** Decides which updates a client runs. */
export interface Trust {
  /** The public key, as base64 text of its DER form. Without it, updates need no signature. */
  key?: string;
  /** The client's own version. */
  appVersionCode?: string | number;
}

/** The public key that belongs to a private one, as configurations have it. */
export const publicKeyOf = (privateKey: KeyObject): string =>
  createPublicKey(privateKey).export({ format: 'der', type: 'spki' }).toString('base64');

export function signManifest<Manifest extends SignedManifest>(
  manifest: Manifest,
  privateKey: KeyObject,
): Manifest {
  return { ...manifest, signature: sign(null, bytesToSign(manifest), privateKey).toString('base64') };
}

/** Fails if the client must not run the update whose content has this digest. */
export function checkSignature(manifest: SignedManifest, sha256: string, trust: Trust): void {
  if (!trust.key) return;
  const key = createPublicKey({ key: trust.key, format: 'der', type: 'spki', encoding: 'base64' });
  const signature = Buffer.from(String(manifest.signature), 'base64');
  if (!verify(null, bytesToSign(manifest), key, signature)) throw new Error('验证签名失败');
  if (manifest.sha256 !== sha256) throw new Error('签名不属于该文件');
  if (!(Number(manifest.appVersionCode) > Number(trust.appVersionCode))) throw new Error('不是更新的版本');
}

const bytesToSign = ({ signature, ...otherFields }: SignedManifest) =>
  Buffer.from(JSON.stringify(otherFields));

/**
 * Node trusts only the public certificate authorities. Some virus scanners, schools and firms read all connections, and
 * for that they have put an authority of their own into the system. The browser trusts it, so the home page would open,
 * but no class.
 */
import { X509Certificate } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import tls from 'node:tls';
import { type ProgramCall, powershell, runProgram } from '../desktop/programs';

/** These write all certificates that the system trusts, as PEM text. */
const LISTS: Partial<Record<NodeJS.Platform, ProgramCall>> = {
  win32: powershell(
    `Get-ChildItem Cert:\\CurrentUser\\Root | ForEach-Object { '-----BEGIN CERTIFICATE-----';
      [Convert]::ToBase64String($_.RawData, 'InsertLineBreaks'); '-----END CERTIFICATE-----' }`,
  ),
  darwin: {
    program: 'security',
    args: ['find-certificate', '-a', '-p', '/Library/Keychains/System.keychain'],
  },
  linux: { program: 'cat', args: ['/etc/ssl/certs/ca-certificates.crt'] },
};

let adding: Promise<boolean> | undefined;

/**
 * From now on this process trusts the system's authorities as well, and so do the processes that it starts: they read
 * them from a file in `folder`. Resolves with false if the system has no others than Node.
 */
export const trustSystem = (folder: string): Promise<boolean> => (adding ??= addAuthorities(folder));

async function addAuthorities(folder: string): Promise<boolean> {
  const list = LISTS[process.platform];
  const { output } = list ? await runProgram(list) : { output: '' };
  const known = tls.rootCertificates.map(fingerprint);
  const others = (output.match(/-----BEGIN CERTIFICATE-----[^-]+-----END CERTIFICATE-----/g) ?? []).filter(
    one => fingerprint(one) && !known.includes(fingerprint(one)),
  );
  if (others.length === 0) return false;

  const { createSecureContext } = tls;
  Object.assign(tls, {
    createSecureContext(options?: tls.SecureContextOptions) {
      const made = createSecureContext(options);
      for (const one of others) made.context.addCACert(one);
      return made;
    },
  });
  try {
    const file = join(folder, 'authorities.pem');
    await mkdir(folder, { recursive: true });
    await writeFile(file, others.join('\n'));
    process.env.NODE_EXTRA_CA_CERTS ??= file;
  } catch (error) {
    console.warn('processes that are started now will not trust the authorities of the system:', error);
  }
  return true;
}

/** Undefined for a certificate that Node can't read. */
function fingerprint(certificate: string): string | undefined {
  try {
    return new X509Certificate(certificate).fingerprint256;
  } catch {
    return undefined;
  }
}

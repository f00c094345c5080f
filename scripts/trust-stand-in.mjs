/**
 * Imported before other programs are started. Makes them trust the stand-in's certificate, which is good only for this
 * machine's loopback and for names that don't exist in the world, beside everything that this process was told to trust.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const pathOf = name => fileURLToPath(new URL(`../${name}`, import.meta.url));
const allCertificatesPath = pathOf('node_modules/.velmora-trusted.pem');
const ownCertificatesPath = process.env.NODE_EXTRA_CA_CERTS;
const certificatePath = pathOf('service/class/certificate.pem');

// Where there is a real service, the stand-in may have been deleted.
if (ownCertificatesPath !== allCertificatesPath && existsSync(certificatePath)) {
  const certificatePaths = [certificatePath, ownCertificatesPath].filter(Boolean);
  // Replaces the file in one step, because a client that another script has started may be reading it.
  const newPath = `${allCertificatesPath}.${process.pid}`;
  writeFileSync(newPath, certificatePaths.map(path => readFileSync(path, 'utf8')).join('\n'));
  renameSync(newPath, allCertificatesPath);
  process.env.NODE_EXTRA_CA_CERTS = allCertificatesPath;
}

/**
 * Imported before other programs are started. Makes them trust the stand-in's certificate, which is good only for this
 * machine's loopback and for names that don't exist in the world, beside everything that this process was told to trust.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const pathOf = name => fileURLToPath(new URL(`../${name}`, import.meta.url));
const allCertificates = pathOf('node_modules/.velmora-trusted.pem');
const ownCertificates = process.env.NODE_EXTRA_CA_CERTS;
const certificate = pathOf('service/class/certificate.pem');

// Where there is a real service, the stand-in may have been deleted.
if (ownCertificates !== allCertificates && existsSync(certificate)) {
  const certificates = [certificate, ownCertificates].filter(Boolean);
  // Replaces the file in one step, because a client that another script has started may be reading it.
  const newFile = `${allCertificates}.${process.pid}`;
  writeFileSync(newFile, certificates.map(file => readFileSync(file, 'utf8')).join('\n'));
  renameSync(newFile, allCertificates);
  process.env.NODE_EXTRA_CA_CERTS = allCertificates;
}

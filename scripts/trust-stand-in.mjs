/**
 * Imported before other programs are started: they trust the certificate of the stand-in's class server, which is good
 * for this machine's loopback only, and everything that this one was told to trust.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';

const path = name => fileURLToPath(new URL(`../${name}`, import.meta.url));
const together = path('node_modules/.velmora-trusted.pem');
const given = process.env.NODE_EXTRA_CA_CERTS;

if (given !== together) {
  const certificates = [path('service/class/certificate.pem'), given].filter(Boolean);
  writeFileSync(together, certificates.map(file => readFileSync(file, 'utf8')).join('\n'));
  process.env.NODE_EXTRA_CA_CERTS = together;
}

import tls from 'node:tls';

/** Both functions exist since Node 22.19. */
const { getCACertificates, setDefaultCACertificates } = tls as {
  getCACertificates?(kind?: 'system'): string[];
  setDefaultCACertificates?(certificates: string[]): void;
};

/**
 * Node trusts only the public certificate authorities. Some virus scanners, schools and firms read all connections, and
 * for that they have put an authority of their own into the system. The browser trusts it, so the home page would open,
 * but no class. From now on this process trusts it too, and so do those that it starts. Returns false if Node is too old.
 */
function trustSystemAuthorities(): boolean {
  if (!getCACertificates || !setDefaultCACertificates) return false;
  if (!process.env.NODE_USE_SYSTEM_CA) {
    setDefaultCACertificates([...getCACertificates(), ...getCACertificates('system')]);
    process.env.NODE_USE_SYSTEM_CA = '1';
  }
  return true;
}

/** Sends a request, and sends it again if only the system knows the authority of the server's certificate. */
export async function withSystemAuthorities<T>(send: () => Promise<T>): Promise<T> {
  try {
    return await send();
  } catch (error) {
    if (!isFromUnknownAuthority(error) || !trustSystemAuthorities()) throw error;
    return send();
  }
}

const isFromUnknownAuthority = (error: unknown) =>
  /SELF_SIGNED|UNABLE_TO/.test((error as { cause?: { code?: string } }).cause?.code ?? '');

/** The client is sold under several names; the browser's name says which one this is. */
const EDITIONS = [
  { token: 'zivuzevi', name: 'Pirna', className: 'pirna' },
  { token: 'zodirizaz', name: 'Orvane', className: 'orvane-cls' },
  { token: 'selu', name: 'Selu', className: 'selu' },
  { token: 'dorv', name: 'Dorv', className: 'dorv' },
] as const;

/** The first that fits. */
export const editionOf = (userAgent: string) =>
  EDITIONS.find(({ token }) => userAgent.includes(token)) ?? { name: 'Velmora', className: 'dozider' };

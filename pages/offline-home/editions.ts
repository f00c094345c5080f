/** The client is sold under several names; the user agent says which one this is. */
const EDITIONS = [
  { token: 'zivuzevi', name: 'Pirna', className: 'pirna' },
  { token: 'zodirizaz', name: 'Orvane', className: 'orvane-cls' },
  { token: 'selu', name: 'Selu', className: 'selu' },
  { token: 'dorv', name: 'Dorv', className: 'dorv' },
] as const;

export const editionOf = (userAgent: string) =>
  EDITIONS.find(({ token }) => userAgent.includes(token)) ?? { name: 'Velmora', className: 'dozider' };

/**
 * The colours of the header's gradient: those of the sky in the edition's launch picture. An edition that isn't here
 * has a white page.
 */
const HEADER_GRADIENTS: Readonly<Record<string, readonly [above: string, below: string]>> = {
  Orvane: ['#47c6a2', '#9fe3cd'],
  OrvaneAPP: ['#37b19e', '#a8dfd3'],
  Fenmar: ['#46b8ca', '#b5e6ec'],
  Bistel: ['#8fc153', '#d3e8b4'],
  Pirna: ['#619ee6', '#bcd6f4'],
  Selu: ['#ffa073', '#fdd6bf'],
  Dorv: ['#e9ac44', '#f7dfb2'],
};
const GREEN = { '--accent': '#47c6a2', '--accent-pale': '#e4f6ef', '--accent-deep': '#2a777c' };
const ORANGE = { '--accent': '#ff9d4d', '--accent-pale': '#ffeedd', '--accent-deep': '#a34a0c' };
const ORANGE_EDITIONS = ['Fenmar', 'Bistel'];

export function lookOf(edition: string) {
  return {
    headerGradient: HEADER_GRADIENTS[edition],
    colours: ORANGE_EDITIONS.includes(edition) ? ORANGE : GREEN,
  };
}

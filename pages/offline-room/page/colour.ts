const BLACK = { r: 0, g: 0, b: 0 };

/** "#fff", "ffffff" or "rgb(255, 255, 255)"; black for any other text. */
export function parseColor(text: unknown): typeof BLACK {
  if (typeof text !== 'string') return BLACK;
  const rgb = /^rgb\(\s*(\d+)\s*,\s*(\d+)\s*,\s*(\d+)\s*\)$/i.exec(text);
  const shortHex = /^#?([\da-f])([\da-f])([\da-f])$/i.exec(text);
  const longHex = /^#?([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(text);
  const parts = rgb?.slice(1).map(Number) ??
    (shortHex?.slice(1).map(digit => digit + digit) ?? longHex?.slice(1))?.map(digits =>
      Number.parseInt(digits, 16),
    ) ?? [0, 0, 0];
  const [r, g, b] = parts as [number, number, number];
  return Math.max(r, g, b) > 255 ? BLACK : { r, g, b };
}

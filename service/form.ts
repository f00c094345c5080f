/** Reads the fields of a form as browsers and HTTP clients send it. */
export async function parseForm(contentType: string, body: Buffer): Promise<Record<string, string | Buffer>> {
  const form = await new Response(new Uint8Array(body), {
    headers: { 'content-type': contentType },
  }).formData();
  const pendingFields = [...form.entries()].map(async ([name, value]) => [
    name,
    typeof value === 'string' ? value : Buffer.from(await value.arrayBuffer()),
  ]);
  return Object.fromEntries(await Promise.all(pendingFields));
}

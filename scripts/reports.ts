/** The reports that the stand-in service has recorded, as a table: `npm run smoke -- --reports`. */
import type { RecordedRequest } from '../service/server';

interface Report {
  at: number;
  kind: string;
  name: string;
  fields: string;
}
type Fields = Record<string, unknown>;

/** The name of a report, read from its fields, by log type. */
const BATCH_NAMES: Record<string, (record: Fields) => unknown> = {
  tuvo_pf: record =>
    record.hi !== undefined
      ? `metric ${record.hi}`
      : record.whookid !== undefined
        ? `${record.wbrowername} ${record.whookid}`
        : record.cr !== undefined
          ? `crash ${record.cr}`
          : 'performance',
  tuvo_sign: record => `signal ${record.mg} node ${record.ro}`,
  tuvo_pctopic: record => Object.keys(record).at(-1),
  tuvo_detect: () => 'health',
  monitor_offline: record => record.name,
};

const READERS: [path: RegExp, read: (request: RecordedRequest) => Omit<Report, 'at'>[]][] = [
  [/^\/api\/frontend\/log\/batch$/, readBatch],
  [/^\/logmetric\//, ({ body }) => [row('metric', parse(body).name, parse(body))]],
  [/^\/apm\/points$/, readPoints],
  [/^\/uploader\/v1\/crash$/, ({ body }) => [row('crash', '', parse(body))]],
  [/^\/tuvolog\/record\/pass$/, ({ query }) => [row('log', 'token', query)]],
  [/^\/tuvolog\/record\/file$/, ({ body }) => [row('log', 'record', parse(body))]],
];

function readReports(requests: readonly RecordedRequest[]): Report[] {
  return requests.flatMap(request => {
    if (request.method === 'PUT')
      return [{ at: request.at, kind: 'storage', name: request.path, fields: request.body }];
    const read = READERS.find(([path]) => path.test(request.path))?.[1];
    return (read?.(request) ?? []).map(report => ({ at: request.at, ...report }));
  });
}

export function printReports(
  requests: readonly RecordedRequest[],
  width = process.stdout.columns ?? 200,
): void {
  const reports = readReports(requests);
  const start = reports[0]?.at ?? 0;
  for (const { at, kind, name, fields } of reports) {
    const line = `${String(at - start).padStart(7)} ms  ${kind.padEnd(16)} ${name.padEnd(28)} ${fields}`;
    console.log(line.length > width ? `${line.slice(0, width - 1)}…` : line);
  }
  console.log(`${reports.length} reports`);
}

function readBatch({ query, body }: RecordedRequest) {
  const record = parse(body);
  const kind = query.logType ?? '';
  return [row(kind, BATCH_NAMES[kind]?.(record), record)];
}

function readPoints({ body }: RecordedRequest) {
  const { points } = parse(body) as { points?: { data: Fields }[] };
  return (points ?? []).map(({ data: { point, ...fields } }) => row('apm', point, fields));
}

const row = (kind: string, name: unknown, fields: object) => ({
  kind,
  name: String(name ?? ''),
  fields: Object.entries(fields)
    .map(([key, value]) => `${key}=${typeof value === 'object' ? JSON.stringify(value) : value}`)
    .join(' '),
});

function parse(text: string): Fields {
  try {
    return JSON.parse(text);
  } catch {
    return { text };
  }
}

if (process.argv[1]?.endsWith('reports.ts')) {
  const origin = process.argv[2];
  if (!origin) throw new Error('usage: tsx scripts/reports.ts <origin of the stand-in service>');
  const answer = await fetch(`${origin}/__requests`);
  printReports((await answer.json()) as RecordedRequest[]);
}

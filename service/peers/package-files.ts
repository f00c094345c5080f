/** Plays the content network that has the courseware packages. Each file can be told to fail in its own way. */
import { createHash } from 'node:crypto';
import { answerFile, type FileFaults } from '../file-faults';
import type { Peer, ServiceAnswer, ServiceRequest } from '../server';

const PATH = '/package-files';

export const packageFiles = {
  files: new Map<string, Buffer>(),
  /** By the file's name; those of "*" hold for all others. */
  faults: {} as Record<string, FileFaults | undefined>,
  /** How often a file was asked for since its faults were set. */
  requestCounts: new Map<string, number>(),
};

/** Adds a file. Returns its path, its MD5 digest and its size in bytes. */
export function addPackageFile(
  name: string,
  content: Buffer,
): { path: string; digest: string; size: number } {
  packageFiles.files.set(name, content);
  const digest = createHash('md5').update(content).digest('hex');
  return { path: `${PATH}/${name}`, digest, size: content.length };
}

export function setFaults(faults: Record<string, FileFaults>): void {
  packageFiles.faults = faults;
  packageFiles.requestCounts.clear();
}

/** Answers with the file, or with the faults that are set for it. */
export function answerPackageFile(name: string, content: Buffer, request: ServiceRequest): ServiceAnswer {
  const earlierRequestCount = packageFiles.requestCounts.get(name) ?? 0;
  packageFiles.requestCounts.set(name, earlierRequestCount + 1);
  return answerFile(
    content,
    request,
    packageFiles.faults[name] ?? packageFiles.faults['*'],
    earlierRequestCount,
  );
}

export const peer: Peer = {
  name: 'package-files',
  control(change) {
    setFaults((change.faults ?? {}) as Record<string, FileFaults>);
  },
  routes: [
    {
      method: 'GET',
      path: new RegExp(`^${PATH}/([^/]+)$`),
      answer(request, match) {
        const name = match![1]!;
        const content = packageFiles.files.get(name);
        return content ? answerPackageFile(name, content, request) : { status: 404, body: 'no such file' };
      },
    },
  ],
};

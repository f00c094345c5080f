/**
 * Runs as `node recalc-md5` where the offline home page is hosted online, each time that it is deployed there. The platform
 * lists the page's files in the description of the module. This refreshes their digests.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { Md5File } from '../src/base/files/file-hash';

interface Description {
  module: string;
  pages: { resourceList: { url: string; hash?: string }[] }[];
}

async function refreshDigests(folder: string): Promise<void> {
  const moduleName = basename(folder);
  const descriptionPath = join(folder, `${moduleName}.json`);
  const description: Description = JSON.parse(readFileSync(descriptionPath, 'utf8'));
  if (description.module !== moduleName)
    throw new Error(`${descriptionPath} describes "${description.module}".`);
  for (const file of description.pages.flatMap(({ resourceList }) => resourceList)) {
    const relativePath = file.url.split(`/${moduleName}/`)[1];
    if (!file.hash || !relativePath) continue;
    const { result, md5 } = await Md5File.createMd5(join(folder, relativePath));
    if (result) file.hash = md5.slice(0, 8);
  }
  writeFileSync(descriptionPath, JSON.stringify(description, null, 2));
}

void refreshDigests(dirname(resolve(process.argv[1]!)));

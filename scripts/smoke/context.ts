/** What every step of the smoke test can use. */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type DrivenClient, waitFor } from '../../driver/client';
import type { RecordedRequest, Service } from '../../service/server';

export interface Context {
  readonly client: DrivenClient;
  /** Starts the client again after it has ended. */
  restart(): void;
  service: Service;
  env: NodeJS.ProcessEnv;
  /** The user's home folder. */
  homeFolder: string;
  /** Photographs the windows of a client, by default of `client`, or a page in another browser. */
  photograph(stage: string, target?: Pick<DrivenClient, 'photograph'>): Promise<string[]>;
}

/** True in the home page once it fills its window. */
export const FILLS_WINDOW_CODE = 'innerWidth > 1000';

/** A step of the smoke test. What `run` resolves to is printed behind the step's name. */
export type Step = [name: string, run: (context: Context) => Promise<unknown>];

export const HOME_PAGE = '/student/home';
/** Takes the place of the home page when there is no network. */
export const OFFLINE_HOME = '/new-front-win-client/index.html';
export const CLASSROOM = '/student/mix-room-live/room';

/** Waits until the service has been asked for the path. */
export function waitForRequest(
  service: Service,
  path: string,
  matches: (request: RecordedRequest) => boolean = () => true,
) {
  return waitFor(`a request for ${path}`, 10_000, async () =>
    service.requests.find(request => request.path === path && matches(request)),
  );
}

/** Other systems than Windows have one folder for both. */
const USER_DATA_FOLDER = process.platform === 'darwin' ? 'Library/Application Support' : '.config';

/** The client's folder for data that Windows copies to a user's other computers. The browser's folder is in it, too. */
export const settingsFolderOf = ({ homeFolder }: Context): string =>
  join(homeFolder, process.platform === 'win32' ? 'Roaming' : USER_DATA_FOLDER, 'Orvane');

/** The client's folder for lessons, courseware and logs. */
export const dataFolderOf = ({ homeFolder }: Context): string =>
  join(homeFolder, process.platform === 'win32' ? 'Local' : USER_DATA_FOLDER, 'Orvane/VodeZoruduv');

/** What the client has stored, but for the browser's folder: files vanish there while they are being listed. */
export async function listStoredFiles(context: Context): Promise<string[]> {
  const dataFolder = dataFolderOf(context);
  return (await readdir(dataFolder, { recursive: true })).map(path => join(dataFolder, path));
}

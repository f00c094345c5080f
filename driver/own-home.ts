import { join } from 'node:path';

/** The environment of a client that stores everything below `home` and reads the configuration at `configPath`. */
export const createHomeEnvironment = (home: string, configPath: string): NodeJS.ProcessEnv => ({
  ...process.env,
  HOME: home,
  USERPROFILE: home,
  XDG_CONFIG_HOME: join(home, '.config'),
  XDG_DATA_HOME: join(home, '.local/share'),
  APPDATA: join(home, 'Roaming'),
  VELMORA_RUNTIME_CONFIG: configPath,
});

/** `QELPLAYER` and its later versions: players that ask the client for their settings, so that pages don't have to. */

import type { PagePort } from '../../../shell/page';
import type { mediaRequests } from '../../../vocabulary/contracts/media';
import { OSKAL_KEY } from '../../../vocabulary/switches';
import type { EV2Client } from '../room/ev2-client';
import { toTypedPort } from '../typed-port';
import { takeVideoPicture } from './frame-picture';
import { LiveClient } from './live-client';
import { PlayerEngine, type PlayParameters } from './player-engine';

type Values = Record<string, unknown>;

export interface PlayerHost {
  invokeMethod: Pick<
    EV2Client['invokeMethod'],
    'getAppInfo' | 'getPCPathConfig' | 'executeMethod' | 'markPoint'
  >;
  /** The student's switches; nothing when the page doesn't know them. */
  getSwitches(): Values | undefined;
  port: PagePort;
}

interface Recording {
  lessonId?: unknown;
  uid?: unknown;
  appId?: unknown;
  liveroomId?: unknown;
  /** The same lesson in several clarities. */
  urls?: { clarity: string; urls: string[] }[];
  ai_postion_vector?: unknown[];
  definition?: string;
  ntp_server?: unknown;
}

const MAIN_PATH = '/streammedias3';
const MESSAGE_PATH = '/streammediamsgstore';
const PLATFORM = navigator.userAgent.includes('Macintosh') ? 'mac' : 'win';

function readRecording(args: unknown[]): Recording {
  if (args.length === 1) return args[0] as Recording;
  const [lessonId, uid, appId, urls, ai_postion_vector, definition, ntp_server] = args;
  return { lessonId, uid, appId, urls, ai_postion_vector, definition, ntp_server } as Recording;
}

const NOT_SAVED_CODE = '-9982';

/**
 * Creates the players of a generation. The second and the third have different defaults for unknown rooms and switches.
 */
export function createPlayers({ invokeMethod, getSwitches, port }: PlayerHost, generation: 2 | 3) {
  const machine: { device?: string; osVersion?: string } = port.startValues;
  const { request } = toTypedPort<typeof mediaRequests>(port);
  const getAppInfo = async (): Promise<Values> => (await invokeMethod.getAppInfo()).data ?? {};
  const switchOf = (name: string) => {
    const knownSwitches = getSwitches();
    return knownSwitches ? knownSwitches[name] : 0;
  };

  const getCurrentProcessId = () => request('player_getProcessId');
  const logProcess = () => {
    getCurrentProcessId().then(
      id => console.log('当前流媒体进程PID', id),
      () => {},
    );
  };

  /** `fallback` takes the place of a host that no rule names. */
  async function findHosts(appInfo: Values, fallback: unknown) {
    const { streamDomain } = appInfo;
    if (streamDomain) return { main: streamDomain, message: streamDomain };
    const findHost = async (url: string) =>
      ((await invokeMethod.executeMethod('getMatchHost', { url })) as Values | null)?.domain ||
      fallback ||
      '';
    try {
      return { message: await findHost(MESSAGE_PATH), main: await findHost(MAIN_PATH) };
    } catch (error) {
      console.log('find api server error: ', error);
      return { main: '', message: '' };
    }
  }

  const createCommonConfiguration = (appInfo: Values, paths: Values) => ({
    device: machine.device ?? '',
    source: PLATFORM,
    net_type: 'wifi',
    app_name: appInfo.appName,
    log_path: paths.APP_MEDIA_LOG_PATH,
    disableEncryplog: appInfo.disableEncryplog,
    app_version: appInfo.appVersionCode,
    os_version: machine.osVersion ?? '',
    rtc_use_doh: switchOf(OSKAL_KEY.rtcUseDOH),
    usePuclishNewAdd: switchOf(OSKAL_KEY.PuclishNewAdd),
  });

  class QelMediaPlayer extends PlayerEngine {
    readonly pseudo_live_playback = true;
    private appInfo: Values = {};
    private paths: Values | undefined;
    private readonly clarities = new Map<string, string[]>();
    private positions: unknown[] = [];
    private definition = '';

    constructor(...options: ConstructorParameters<typeof PlayerEngine>) {
      super(...options);
      // Asked once a film: some systems need a second for the answer.
      this.on('onFirstVideo', async () => {
        const volume = await request('mediaDevices_getVolume');
        if (volume !== null) this.emit('OnSpkLevelChangeEvent', volume);
      });
    }

    getAppInfo = getAppInfo;
    getCurrentProcessId = getCurrentProcessId;
    getGrayConfig = () => getSwitches() ?? (generation === 3 ? {} : undefined);
    getMediaUseRtcAudio = () => switchOf(OSKAL_KEY.MEDIASDK_WEBRTCAUDIO);

    async getApiServer() {
      this.appInfo = await getAppInfo();
      return findHosts(this.appInfo, this.appInfo.defaultStreamDomain);
    }

    async getPathConfig(): Promise<Values> {
      this.paths ??= (await invokeMethod.getPCPathConfig()) ?? {};
      return this.paths;
    }

    reset(): void {
      this.clarities.clear();
      this.positions = [];
      this.definition = '';
    }

    override async setupPlayerSdk(...args: unknown[]): Promise<number> {
      const recording = readRecording(args);
      this.reset();
      for (const { clarity, urls } of recording.urls ?? []) this.clarities.set(clarity, urls);
      this.positions = recording.ai_postion_vector ?? [];
      this.definition = recording.definition ?? '';
      const { main } = await this.getApiServer();
      const configuration = {
        ...createCommonConfiguration(this.appInfo, await this.getPathConfig()),
        uid: recording.uid,
        room_id: recording.lessonId,
        api_server: main,
        appId: recording.appId || this.appInfo.appOs,
        ntp_server: recording.ntp_server,
        liveroomid: recording.liveroomId ?? (generation === 2 ? '' : undefined),
        use_player_agc: switchOf(OSKAL_KEY.PCStuPlayerAGC),
      };
      console.log(`setupPlayerSdkV${generation}`, JSON.stringify(configuration), JSON.stringify(args));
      logProcess();
      return super.setupPlayerSdk(configuration);
    }

    async prepareAndPlay(playId: unknown, url: string, _flag?: unknown, options: Values = {}) {
      console.log('prepareAndPlay--pullAndPlay', playId, url, options);
      return this.pullAndPlay(playId, { ...this.createParameters(), cdn_url: url, ...options });
    }

    /** Plays what `setupPlayerSdk` has named. */
    async startPlay(record: Partial<PlayParameters> & { stream_name: unknown }) {
      const { stream_name, start_pos = 0, current_pos_interval = 1000, d3d_config } = record;
      const ownParameters = { start_pos, current_pos_interval, d3d_config };
      const parameters = { ...this.createDefinitionParameters(), ...ownParameters };
      console.log('startPlay', JSON.stringify(record), JSON.stringify(parameters));
      return this.pullAndPlay(stream_name, parameters);
    }

    async switchDefinition(definition: string, start_pos = 0, autoPlay = true): Promise<void> {
      this.definition = definition;
      if (autoPlay) await this.replay(start_pos);
    }

    async replay(start_pos = 0): Promise<void> {
      await this.playAgain({ ...this.createDefinitionParameters(), start_pos });
    }

    getEnableCache(): unknown {
      const cache = this.appInfo.disableNewPlayerCache ? 0 : switchOf(OSKAL_KEY.JORN_NEWPLAYER_CACHE);
      void invokeMethod.markPoint('electronAPM', {
        poin: 'video_cache',
        data: { point: 'video_cache', cache },
      });
      return cache;
    }

    /** Saves the current picture at `path`. Resolves to "0" if that has worked. */
    async saveVideoFrame({
      path,
      width,
      height,
    }: {
      path: string;
      width?: number;
      height?: number;
      flag?: boolean;
    }) {
      try {
        await request('player_savePicture', takeVideoPicture(this.element, path, width, height), path);
        return '0';
      } catch (error) {
        console.warn('player', error);
        return NOT_SAVED_CODE;
      }
    }

    /** Waits for nothing: otherwise a page that stops or pauses the film right after its start would do so too early. */
    private createParameters(): PlayParameters {
      return {
        protocol: 'player',
        start_pos: 0,
        current_pos_interval: 1000,
        m3u8_dir_path: this.paths?.APP_VIDEO_BUFFER_PATH,
        cacheEnable: this.getEnableCache(),
      };
    }

    private createDefinitionParameters(): PlayParameters {
      const urls = this.clarities.get(this.definition);
      if (!urls) throw new Error(`there is no recording in the clarity "${this.definition}"`);
      return {
        ...this.createParameters(),
        cdn_url_list: urls,
        ai_postion_vector: this.positions,
      };
    }
  }

  let liveClient: QelLiveClient | undefined;

  /** A singleton: however often a page constructs it, it gets the same object. */
  class QelLiveClient extends LiveClient {
    readonly getAppInfo = getAppInfo;
    readonly getCurrentProcessId = getCurrentProcessId;
    readonly getGrayConfig = getSwitches;

    constructor() {
      super();
      if (!liveClient) logProcess();
      liveClient ??= this;
      // biome-ignore lint/correctness/noConstructorReturn: pages know no other way to it
      return liveClient;
    }

    getApiServer = async () => findHosts(await getAppInfo(), '');

    override async initClient(appId: unknown, token?: string, config?: Values): Promise<number> {
      const appInfo = await getAppInfo();
      const hosts = await findHosts(appInfo, '');
      const configuration = {
        role_tag: 'audience',
        ...createCommonConfiguration(appInfo, (await invokeMethod.getPCPathConfig()) ?? {}),
        api_server: hosts.main,
        recordStartServer: hosts.main,
        msg_http_server: hosts.message,
        ...config,
      };
      console.log(
        'QelLiveClient apiServer ',
        ...[hosts, config, configuration].map(value => JSON.stringify(value)),
      );
      return super.initClient(appId, token, configuration);
    }
    initSdk = this.initClient;
  }

  return { QelMediaPlayer, QelMediaPlayerNew: QelMediaPlayer, QelLiveClient };
}

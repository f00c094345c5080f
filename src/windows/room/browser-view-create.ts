import { BvmLog } from '../../base/log/logger';
import { classifyAddress, containerProtocol, restorePageAddress } from '../../network';
import type { Rectangle, Window } from '../../shell/types';
import { BrowserViewNameAlias, BrowserViewType } from '../../vocabulary';
import type { EyeMode, ViewRequest } from '../../vocabulary/contracts/second-generation';
import { bridgeScript } from '../bridge-scripts';
import { nobookConfig, type PageSettings, roomConfig, webPreferencesConf } from '../page-settings';
import { QELBrowserView } from './browser-view';

/** Describes the view that a classroom window is to get. */
export interface BrowserViewOptions extends ViewRequest {
  webPreferences?: PageSettings;
}

export const DEFAULT_EYE_MODE_CONFIG: Readonly<EyeMode> = { isOpen: false };
const DEFAULT_BV_BOUNDS: Rectangle = { x: 0, y: 0, width: 10, height: 10 };
/** The tint of a new view fades in so fast that nobody notices. */
const EYE_PROTECTION_FADE_SECONDS = 0.1;

const BRIDGE_SCRIPT_FILES = { BV: 'bv', UIBV: 'uibv', PARENT_BV: 'parentbv' } as const;

export const URL_PARAMS = {
  PARENT_BW_ID: '__browserWindowId__',
  PARENT_BV_NAME: '__parentBVName__',
  BROWSER_VIEW_NAME: '__browserViewName__',
  IS_CONTAINER: 'isContainer',
  IS_CLOSE_FILE_PROTOCOL: 'isCloseFileProtocol',
  CACHE: 'cache',
} as const;

/** Courseware pages expect these first, in this order. */
const LEADING_PARAMS: readonly string[] = [
  URL_PARAMS.IS_CONTAINER,
  URL_PARAMS.BROWSER_VIEW_NAME,
  URL_PARAMS.PARENT_BV_NAME,
  URL_PARAMS.IS_CLOSE_FILE_PROTOCOL,
  URL_PARAMS.CACHE,
];

/** Decides how a view is made: settings, bridge script, address. */
export class BrowserViewCreateService {
  /** The caller's settings can't give a page more access: the safe ones override them. */
  makeWebPreferences({ name, webPreferences }: BrowserViewOptions): PageSettings {
    return {
      ...webPreferences,
      ...webPreferencesConf._getSafeConfig(),
      webSecurity: false,
      isolation: false,
      ...(name === BrowserViewNameAlias.ROOM && roomConfig),
      ...(name === BrowserViewNameAlias.NOBOOK && nobookConfig),
    };
  }

  selectBridgeScriptPath({ parentBVName, type }: BrowserViewOptions): string {
    if (parentBVName) return BRIDGE_SCRIPT_FILES.PARENT_BV;
    return type === BrowserViewType.UIBV ? BRIDGE_SCRIPT_FILES.UIBV : BRIDGE_SCRIPT_FILES.BV;
  }

  /** The address to load, with the arguments that every in-class page gets. */
  appendUrlArguments(options: BrowserViewOptions, window: Window) {
    const { name, parentBVName, urlSearch, sourceType } = options;
    const target = containerProtocol._queryContainerUrl(restorePageAddress(options.url), sourceType);
    const query: Record<string, unknown> = {
      ...urlSearch?.query,
      ...target.query,
      [URL_PARAMS.PARENT_BW_ID]: window.id,
      ...(parentBVName && {
        [URL_PARAMS.PARENT_BV_NAME]: parentBVName,
        [URL_PARAMS.BROWSER_VIEW_NAME]: name,
      }),
    };
    const url = writeQuery(target.url, query);
    BvmLog.debug(`URL参数处理_原始URL:${options.url}_处理后URL:${url}`);
    return { url, urlOptions: { query } };
  }

  /** Creates a view and puts it on top of the window, with its bounds. Loads nothing yet. */
  createBrowserViewInstance(options: BrowserViewOptions, window: Window, eyeMode: EyeMode): QELBrowserView {
    const { name, type, zIndex, sourceType, bounding = DEFAULT_BV_BOUNDS, clickThrough = false } = options;
    const webPreferences = {
      ...this.makeWebPreferences(options),
      bridge: bridgeScript(this.selectBridgeScriptPath(options)),
    };
    const view = new QELBrowserView({ window, webPreferences, zIndex, type, sourceType }, name);
    if (eyeMode.isOpen) view.openProtectionEyeMode(eyeMode.color, EYE_PROTECTION_FADE_SECONDS);
    view.show();
    view.setBounds(bounding);
    view.view.setClickThrough(clickThrough);
    view.view.setAutoResize({ width: true, height: true, horizontal: true, vertical: true });
    BvmLog.debug(`创建BrowserView实例成功_name:${name}_id:${view.id}`);
    return view;
  }

  createAndLoadBrowserView(options: BrowserViewOptions, window: Window, eyeMode: EyeMode): QELBrowserView {
    const view = this.createBrowserViewInstance(options, window, eyeMode);
    const { url, urlOptions } = this.appendUrlArguments(options, window);
    BvmLog.info(`创建BV_加载URL:${url},search:${JSON.stringify(urlOptions)}`);
    view.loadURL(url, urlOptions);
    return view;
  }
}

/**
 * Adds arguments to an address, in place of those with the same name. A known name keeps its place; `LEADING_PARAMS`
 * go to the front.
 */
export function writeQuery(address: string, values: Record<string, unknown>): string {
  const [, path = '', currentQuery = '', fragment = ''] = partsOf(address);
  const parameters: Record<string, unknown> = { ...readQuery(currentQuery), ...values };
  const names = [
    ...LEADING_PARAMS.filter(name => name in parameters),
    ...Object.keys(parameters).filter(name => !LEADING_PARAMS.includes(name)),
  ];
  const query = names.flatMap(name => writeArgument(name, parameters[name])).join('&');
  return path + (query && `?${query}`) + fragment;
}

/** Path, query and fragment. In the name of a local folder "#" is a letter like any other. */
function partsOf(address: string): string[] {
  const isPath = classifyAddress(address) === 'file' && !/^file:/i.test(address);
  const pattern = isPath ? /^([^?]*)(?:\?(.*))?$/s : /^([^?#]*)(?:\?([^#]*))?(#.*)?$/s;
  return pattern.exec(address) ?? [];
}

function readQuery(query: string): Record<string, unknown> {
  const search = new URLSearchParams(query);
  const namesWithoutValue = new Set(query.split('&').filter(part => !part.includes('=')));
  const entries = [...new Set(search.keys())].map(name => {
    const [firstValue, ...otherValues] = search.getAll(name);
    return [
      name,
      otherValues.length > 0 ? [firstValue, ...otherValues] : namesWithoutValue.has(name) ? null : firstValue,
    ];
  });
  return Object.fromEntries(entries);
}

function writeArgument(name: string, value: unknown): string[] {
  if (value === undefined) return [];
  if (value === null) return [encodeStrictly(name)];
  return [value].flat().map(item => `${encodeStrictly(name)}=${encodeStrictly(String(item))}`);
}

function encodeStrictly(text: string): string {
  return encodeURIComponent(text).replace(
    /[!'()*]/g,
    character => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  );
}

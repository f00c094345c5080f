/**
 * How in-class containers see local files: as file URLs, or, while the gray switch is on, under a scheme of the
 * client's own. The switch is read once a class.
 */
import { stat } from 'node:fs/promises';
import { inBackground } from '../../base/log/background';
import { MainLog } from '../../base/log/logger';
import { STATIC_PATH } from '../../config';
import { apmTool } from '../../monitoring/senders/apm';
import { grayControl } from '../../settings/gray-control';
import { IAPMToolPointName, OSKAL_KEY, qelliveprotocol, qelliveprotocolIgnoreExt } from '../../vocabulary';
import { isWithin } from '../local-files';
import { classifyAddress } from '../page-address';
import { isLessonFile } from '../rights/lesson-files';
import { type ProtocolConvert, protocolConvert } from './protocol-convert';
import { protocolInstance } from './protocol-service';

const PATH_KEYS = [
  'rootPath',
  'bundleUrl',
  'interactSourcePath',
  'internalProgramPath',
  'resourceUrl',
  'resourcePath',
];

type Params = Record<string, unknown>;

export interface ContainerProtocolDependencies {
  convert: ProtocolConvert;
  readSwitch(): unknown;
  report(point: Params): void;
  intercept(scheme: string, handler: (url: string) => { path: string }): void;
}

export class ContainerProtocol {
  private _isGray: unknown;
  private _count = { query_root_count: 0, resp_succ_count: 0 };

  constructor(private readonly dependencies: ContainerProtocolDependencies) {}

  /** A class begins. */
  _bootstrap(): void {
    this._isGray = this.dependencies.readSwitch();
    MainLog.info(`自定义协议改造：${this._isGray ? '打开' : '关闭'}`);
    this.resetCount();
  }

  /** A class has ended. */
  _stop(): void {
    this.dependencies.convert._stop();
    if (this._count.query_root_count > 0 || this._count.resp_succ_count > 0)
      this.report({ error: 0, ...this._count });
    this.resetCount();
  }

  _initProtocol(): void {
    this.dependencies.intercept(qelliveprotocol, url => this.findFile(url.split('?', 1)[0]!));
  }

  /** The address to load a container's view with, and what to add to its query. */
  _queryContainerUrl(originUrl: string, sourceType: unknown): { url: string; query: Params } {
    if (/^https?:\/\//i.test(originUrl) || !sourceType) return { url: originUrl, query: {} };
    if (!this._isGray) return { url: originUrl, query: { isCloseFileProtocol: 0 } };
    const url = this.dependencies.convert._localFile2ProtocolUrl(originUrl, qelliveprotocol);
    this._count.query_root_count += 1;
    MainLog.debug(`_queryContainerUrl ${url}`);
    return { url, query: { isCloseFileProtocol: 1 } };
  }

  /** The parameters of a container with their paths in the form that its page can load. */
  _containerParamsFormat(originParams: Params, type?: unknown): Params {
    const pathKeys = PATH_KEYS.filter(key => originParams[key]);
    const convertedPaths = Object.fromEntries(pathKeys.map(key => [key, this.formatPath(originParams[key])]));
    MainLog.debug(`_containerParamsFormat ${this._isGray ? '' : 'fileUrl'}`, type, convertedPaths);
    return { ...originParams, isCloseFileProtocol: this._isGray, ...convertedPaths };
  }

  private formatPath(value: unknown): unknown {
    if (typeof value !== 'string') return value;
    const { convert } = this.dependencies;
    if (this._isGray) return convert._convert2protocolWithDiskFlag(value, qelliveprotocol);
    return value.startsWith('file:/') || classifyAddress(value) === 'page'
      ? value
      : convert._filePath2fileUrl(value);
  }

  private findFile(url: string): { path: string } {
    const path = this.dependencies.convert._protocolUrl2LocalFile(url, qelliveprotocol);
    inBackground('container file report', this.recordFileLookup(url, path));
    return { path };
  }

  private async recordFileLookup(url: string, path: string): Promise<void> {
    if (!path || qelliveprotocolIgnoreExt.some(extension => path.includes(extension))) return;
    const stats = await stat(path).catch(() => null);
    if (stats) this._count.resp_succ_count += 1;
    else this.report({ error: 1, respurl: path, reqsurl: url });
  }

  private report(fields: Params): void {
    this.dependencies.report({ point: IAPMToolPointName.CONTAINER_FILE_PROTOCOL, ...fields });
  }

  private resetCount(): void {
    this._count = { query_root_count: 0, resp_succ_count: 0 };
  }
}

export const containerProtocol = new ContainerProtocol({
  convert: protocolConvert,
  readSwitch: () => grayControl.queryGrayConfig(OSKAL_KEY.PC_CONTAINER_PROTOCOL),
  report: point => apmTool._log2APM(point),
  // Every page of the service reaches this scheme, and courseware too.
  intercept: (scheme, handler) =>
    protocolInstance.interceptCustomFileProtocol(scheme, url => {
      const file = handler(url);
      return isLessonFile(file.path) || isWithin(STATIC_PATH, file.path) ? file : null;
    }),
});

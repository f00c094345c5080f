/** What the views over the home page, such as a practice game, can ask. */
import { askedBy, prefixed } from './channel';
import type {
  HookReport,
  ProxiedForm,
  ProxiedRequest,
  TextReading,
  V2HandleResult,
} from './second-generation';

const { request } = askedBy('service');
const acting = askedBy('trusted');

export const beforeClassRequests = prefixed('PC_BEFORECLASS_V2:', {
  /** A game has finished a step of its life. */
  hookFinished: request<(report: HookReport) => true>(),
  AssetsCheck: acting.request<(path: string) => { path: string; children: string[] }[]>(),
  HttpRequest:
    request<(form: ProxiedForm) => V2HandleResult<{ errorTips: string; errNo?: unknown; data?: unknown }>>(),
  CoreHttpRequest:
    request<(request: ProxiedRequest) => { errorTips: string; errCode: number; data: unknown }>(),
  FileReader: acting.request<(file: TextReading) => V2HandleResult<{ content: string }>>(),
});

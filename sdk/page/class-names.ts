/** Apps show each page in one of their own classes. A page that opens another may choose the class. */
import { page } from '../native/page';
import type { Data } from '../native/reply';
import type { Core } from './core';
import type { Edition } from './edition';

/** The classes of the app, by the numbers in `classType`. */
const CLASS_NAMES = [
  '',
  'WebViewController',
  'LessonViewController',
  'PracticeViewController',
  'CourseListViewController',
  'ReportViewController',
  'OrderViewController',
  'MessageViewController',
];

export interface WindowOptions extends Data {
  businessData?: Data & { classType?: { ios?: number; android?: number } };
}

export function createClassNames(edition: Edition, { jsBridgeInfo, trace }: Core) {
  const ask = () => (page.getOpenWindowClassName as (() => Data | undefined) | undefined)?.();
  const own = edition.defaultClassNames(jsBridgeInfo);
  const atLoad = ask() ?? own;
  let found: Data | undefined;

  function defaults(): Data | undefined {
    if (!edition.asksClassNamesLate) return atLoad;
    if (!found) {
      trace('调用winClassName');
      found = ask();
      trace('最终winClassName', found ?? own);
    }
    return found ?? own;
  }

  const complete = ({ businessData, ...options }: WindowOptions, names: Data | undefined): Data => {
    if (!businessData) return { ...options, businessData: names ?? null };
    const { classType: { ios, android } = {}, ...given } = businessData;
    const wanted = {
      ...(ios !== undefined && { className_ios: CLASS_NAMES[ios] }),
      ...(android !== undefined && { className_android: CLASS_NAMES[android] }),
    };
    return { ...options, businessData: { ...names, ...given, ...wanted } };
  };

  return {
    ofWindow: (options: WindowOptions) => complete(options, defaults()),
    ofAddress: (options: WindowOptions) => complete(options, atLoad),
  };
}

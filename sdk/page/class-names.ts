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
  const requestNames = () => (page.getOpenWindowClassName as (() => Data | undefined) | undefined)?.();
  const defaultNames = edition.getDefaultClassNames(jsBridgeInfo);
  const namesAtLoad = requestNames() ?? defaultNames;
  let laterNames: Data | undefined;

  function getCurrentNames(): Data | undefined {
    if (!edition.asksClassNamesLate) return namesAtLoad;
    if (!laterNames) {
      trace('调用winClassName');
      laterNames = requestNames();
      trace('最终winClassName', laterNames ?? defaultNames);
    }
    return laterNames ?? defaultNames;
  }

  const addNames = ({ businessData, ...options }: WindowOptions, names: Data | undefined): Data => {
    if (!businessData) return { ...options, businessData: names ?? null };
    const { classType: { ios, android } = {}, ...fields } = businessData;
    const chosenNames = {
      ...(ios !== undefined && { className_ios: CLASS_NAMES[ios] }),
      ...(android !== undefined && { className_android: CLASS_NAMES[android] }),
    };
    return { ...options, businessData: { ...names, ...fields, ...chosenNames } };
  };

  return {
    addToWindow: (options: WindowOptions) => addNames(options, getCurrentNames()),
    addToAddress: (options: WindowOptions) => addNames(options, namesAtLoad),
  };
}

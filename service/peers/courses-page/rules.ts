/** Which events on the page of courses are recorded, and with which fields. */
import { DataType, type EventType, type Rule } from '../../../sdk/analytics/rules/rule';

const ROUTE = '/student/courses';

/** A data attribute of the element that the event was about. */
const attribute = (et: EventType, eid: string, name: string) => ({
  ty: DataType.Event,
  et,
  eid,
  ks: [
    { t: 'd' as const, v: 'ext' },
    { t: 'd' as const, v: name },
  ],
});

const courseNameField = (et: EventType) => [{ fr: attribute(et, 'course', 'name'), to: 'course' }];

export const courseRules: Rule[] = [
  { ps: [ROUTE], et: 'viewShow', eid: '#banner', act: 'view', ln: 'banner_shown', lnc: '看到横幅' },
  {
    ps: [ROUTE],
    et: 'viewShow',
    eid: 'course',
    act: 'vision',
    ln: 'course_seen',
    fs: courseNameField('viewShow'),
  },
  {
    ps: [ROUTE],
    et: 'viewHide',
    eid: 'course',
    act: 'vision',
    ln: 'course_left',
    fs: courseNameField('viewHide'),
  },
  {
    ps: [ROUTE],
    et: 'click',
    eid: 'course',
    act: 'clk',
    ln: 'course_clicked',
    lnc: '点击课程',
    fs: courseNameField('click'),
    cds: [{ tar: attribute('click', 'course', 'price'), s: { t: 'n', v: 0 }, c: 'gt' }],
  },
  {
    ps: [ROUTE],
    et: 'click',
    eid: '#adviser',
    act: 'clk',
    ln: 'adviser_called',
    fs: [{ fr: attribute('click', '#adviser', 'phone'), to: 'phone' }],
  },
];

/** Which events on the page of courses are recorded, and with which fields. */
import { DataType, type EventType, type Rule } from '../../../sdk/analytics/rules/rule';

const ROUTE = '/student/courses';

/** A data attribute of the element that the event was about. */
const createAttributeSource = (et: EventType, eid: string, name: string) => ({
  ty: DataType.Event,
  et,
  eid,
  ks: [
    { t: 'd' as const, v: 'ext' },
    { t: 'd' as const, v: name },
  ],
});

const createCourseNameField = (et: EventType) => [
  { fr: createAttributeSource(et, 'course', 'name'), to: 'course' },
];

export const courseRules: Rule[] = [
  { ps: [ROUTE], et: 'viewShow', eid: '#banner', act: 'view', ln: 'banner_shown', lnc: '看到横幅' },
  {
    ps: [ROUTE],
    et: 'viewShow',
    eid: 'course',
    act: 'vision',
    ln: 'course_seen',
    fs: createCourseNameField('viewShow'),
  },
  {
    ps: [ROUTE],
    et: 'viewHide',
    eid: 'course',
    act: 'vision',
    ln: 'course_left',
    fs: createCourseNameField('viewHide'),
  },
  {
    ps: [ROUTE],
    et: 'click',
    eid: 'course',
    act: 'clk',
    ln: 'course_clicked',
    lnc: '点击课程',
    fs: createCourseNameField('click'),
    cds: [{ tar: createAttributeSource('click', 'course', 'price'), s: { t: 'n', v: 0 }, c: 'gt' }],
  },
  {
    ps: [ROUTE],
    et: 'click',
    eid: '#adviser',
    act: 'clk',
    ln: 'adviser_called',
    fs: [{ fr: createAttributeSource('click', '#adviser', 'phone'), to: 'phone' }],
  },
];

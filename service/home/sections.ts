import type { Component } from 'vue';
import DownloadList from './DownloadList.vue';
import OlderLessons from './OlderLessons.vue';
import PracticeList from './PracticeList.vue';
import type { Student } from './student';
import WeekLessons from './WeekLessons.vue';

interface Section {
  id: string;
  label: string;
  /** The path of a line drawing, 24 by 24. */
  icon: string;
  /** Gets the student as its one property. */
  page: Component<{ student: Student }>;
}

/** What the student finds in the side bar, in this order; the first one is open at the start. */
export const SECTIONS: readonly Section[] = [
  {
    id: 'lessons',
    label: '我的课程',
    icon: 'M4 6.5A2.5 2.5 0 0 1 6.5 4H20v13H6.5A2.5 2.5 0 0 0 4 19.5zM4 19.5A2.5 2.5 0 0 0 6.5 22H20v-5M9 8.5h7',
    page: WeekLessons,
  },
  {
    id: 'practice',
    label: '课前练习',
    icon: 'm4 20 1-4.5L16.5 4a2.1 2.1 0 0 1 3 3L8 18.8zM14.5 6l3.5 3.5',
    page: PracticeList,
  },
  {
    id: 'downloads',
    label: '离线课程',
    icon: 'M12 4v11m-4.5-4 4.5 4.5 4.5-4.5M4 20h16',
    page: DownloadList,
  },
  {
    id: 'older',
    label: '往年课程',
    icon: 'M4 12a8 8 0 1 0 2.6-5.9L4 8.5M4 4v4.5h4.5M12 8v4.5l3 2',
    page: OlderLessons,
  },
];

import { EventList } from './event-list';

const ANIMALS = ['鼠', '牛', '虎', '兔', '龙', '蛇', '马', '羊', '猴', '鸡', '狗', '猪'];
const WEEKDAYS = '日一二三四五六';
const SIGNS = '魔羯水瓶双鱼牡羊金牛双子巨蟹狮子处女天秤天蝎射手魔羯';
/** For each month, the day on which its second zodiac sign begins. */
const SIGN_DAYS = [20, 19, 21, 21, 21, 22, 23, 23, 23, 23, 22, 22];
/** Every month has at least this many days. */
const SAFE_DAYS = 28;

export interface CalendarOptions {
  /** Weeks begin on Sunday. */
  firstColumnIsWeekend?: boolean;
  dayCount?: number;
  startDate?: Date | number;
  /** False: the new calendar emits "dateChange" once by itself. */
  dateChange?: boolean;
}

/** A month as a grid of days, with what Chinese calendars tell of the day. */
export class Calendar extends EventList {
  private selectedDate: Date;
  private readonly madeAt = new Date();

  constructor(private readonly options: CalendarOptions = {}) {
    super();
    this.selectedDate = new Date(options.startDate ?? this.madeAt);
    if (options.dateChange === false) setTimeout(() => this.emit('dateChange', this.getFinalData()));
  }

  toCalendarDate(months: number) {
    if (typeof months !== 'number') {
      throw new Error('[Calendar-helper]: function toCalendarDate() need a number parameter');
    }
    for (let step = 0; step < Math.abs(months); step++) {
      if (this.selectedDate.getDate() > SAFE_DAYS) this.selectedDate.setDate(1);
      this.selectedDate.setMonth(this.selectedDate.getMonth() + Math.sign(months));
    }
    return this.getFinalData();
  }

  toLastMonth: Move = shouldEmit => this.emitOrReturn(this.toCalendarDate(-1), shouldEmit);
  toNextMonth: Move = shouldEmit => this.emitOrReturn(this.toCalendarDate(1), shouldEmit);
  toLastYear: Move = shouldEmit => this.emitOrReturn(this.toCalendarDate(-12), shouldEmit);
  toNextYear: Move = shouldEmit => this.emitOrReturn(this.toCalendarDate(12), shouldEmit);

  setCurrentDate<ShouldEmit extends boolean = false>(date: Date | number, shouldEmit?: ShouldEmit) {
    this.selectedDate = new Date(date);
    return this.emitOrReturn(this.getFinalData(), shouldEmit);
  }

  private emitOrReturn<ShouldEmit extends boolean>(
    data: MonthData,
    shouldEmit?: ShouldEmit,
  ): Answer<ShouldEmit> {
    if (shouldEmit) this.emit('dateChange', data);
    return (shouldEmit ? undefined : data) as Answer<ShouldEmit>;
  }

  getFinalData() {
    const { firstColumnIsWeekend = true, dayCount = 42 } = this.options;
    const [year, month, day] = [
      this.selectedDate.getFullYear(),
      this.selectedDate.getMonth(),
      this.selectedDate.getDate(),
    ] as const;
    const weekday = this.selectedDate.getDay();
    const firstWeekday = new Date(year, month, 1).getDay();
    const leadingDays = firstColumnIsWeekend ? firstWeekday : (firstWeekday || 7) - 1;
    const monthLength = new Date(year, month + 1, 0).getDate();
    const lastMonthLength = new Date(year, month, 0).getDate();
    const signStart = 2 * (month + 1) - (day < SIGN_DAYS[month]! ? 2 : 0);
    return {
      lastMonth: listDays(lastMonthLength - leadingDays + 1, leadingDays),
      thisMonth: listDays(1, monthLength),
      nextMonth: listDays(1, Math.max(0, dayCount - monthLength - leadingDays)),
      currentYear: year,
      currentMonth: month + 1,
      currentDay: day,
      nweek: weekday || 7,
      animal: ANIMALS[(year - 4) % 12]!,
      cweek: `星期${WEEKDAYS[weekday]}`,
      season: seasonOf(month + 1),
      constellation: SIGNS.slice(signStart, signStart + 2),
      today: [this.madeAt.getFullYear(), this.madeAt.getMonth() + 1, this.madeAt.getDate()].join('/'),
    };
  }
}
export type MonthData = ReturnType<Calendar['getFinalData']>;
/** With `shouldEmit`, the data goes to the listeners of "dateChange" instead of the caller. */
type Answer<ShouldEmit extends boolean> = ShouldEmit extends true ? undefined : MonthData;
type Move = <ShouldEmit extends boolean = false>(shouldEmit?: ShouldEmit) => Answer<ShouldEmit>;

const listDays = (from: number, count: number) => Array.from({ length: count }, (_, index) => from + index);

function seasonOf(month: number): string {
  if (month < 3 || month > 11) return '寒';
  if (month < 6) return '春';
  return month < 9 ? '暑' : '秋';
}

/** Turns the lesson's layout into the styles of the page's boxes. */
import type { LayoutNode } from '../../room/data/layout';
import { ViewId } from '../../room/vocabulary/class-data';
import { DefaultRoomLayout, type RoomLayout } from './default-layout';

/** Style properties by name. A box that the layout doesn't have is hidden. */
export type LayoutBox = Record<string, string>;

const HIDDEN: LayoutBox = {
  'border-radius': '0px',
  width: '0px',
  height: '0px',
  top: '0px',
  left: '0px',
  display: 'none',
};

/** A layout without a place for the lesson would leave the student before an empty window without a way out. */
const isUsable = (layout: RoomLayout | undefined) =>
  [ViewId.header, ViewId.course].every(id => layout?.room && hasArea(layout.room, id));
const hasArea = (node: LayoutNode, id: number): boolean =>
  node.viewId === id || (node.children ?? []).some(child => hasArea(child, id));

export class LayoutConfigReader {
  private readonly room: LayoutNode;

  constructor(lessonLayout?: RoomLayout) {
    const layout = isUsable(lessonLayout) ? lessonLayout! : DefaultRoomLayout;
    console.log('[room] layout', layout);
    this.room = layout.room!;
  }

  /**
   * The outermost area is the room, whatever its id. Of several areas with one id, the last one wins for all that it
   * sets.
   */
  getItemConfig(viewId: number, node = this.room): LayoutBox {
    if (viewId === ViewId.room) return { ...HIDDEN, ...styleOf(this.room) };
    const box = { ...HIDDEN };
    this.collectStyles(box, viewId, node);
    return box;
  }

  private collectStyles(box: LayoutBox, viewId: number, node: LayoutNode): void {
    if (node.viewId === viewId) Object.assign(box, styleOf(node));
    else for (const child of node.children ?? []) this.collectStyles(box, viewId, child);
  }

  private getBox = (viewId: number, overrides: LayoutBox = {}) => ({
    ...this.getItemConfig(viewId),
    ...overrides,
  });

  getRoomUi = (overrides?: LayoutBox) => this.getBox(ViewId.room, overrides);
  getMainUi = (overrides?: LayoutBox) => this.getBox(ViewId.main, overrides);
  getHeaderUi = () => this.getBox(ViewId.header);
  getCenterUi = () => this.getBox(ViewId.center, { 'background-color': 'initial' });
  getCourseUi = (overrides?: LayoutBox) => this.getBox(ViewId.course, overrides);
  getSideUi = () => this.getBox(ViewId.side);
  getTeacherAvatarUi = (overrides?: LayoutBox) => this.getBox(ViewId.teacherAvatar, overrides);
  getChatContentUi = () => this.getBox(ViewId.chatContent);
  getChatInputUi = () => this.getBox(ViewId.chatInput);
}

function styleOf({ corner, x, y, ratio, width, height, layoutType, background }: LayoutNode): LayoutBox {
  const toLength = (value: number) => (layoutType === 0 ? `${100 * value}%` : `${value}px`);
  const createOptionalStyle = (name: string, value: unknown, text: string) => (value ? { [name]: text } : {});
  return {
    ...(corner !== undefined && {
      'border-radius': typeof corner === 'string' && corner ? corner : `${corner || 0}px`,
    }),
    ...createOptionalStyle('left', x, `${100 * x}%`),
    ...createOptionalStyle('top', y, `${100 * y}%`),
    ...createOptionalStyle('ratio', ratio, String(ratio)),
    ...(width !== undefined && { width: toLength(width) }),
    ...(height !== undefined && { height: toLength(height) }),
    ...(background && {
      [background.type === 'color' ? 'background-color' : 'background-image']: background.value,
    }),
    display: 'block',
  };
}

/** The areas of a classroom, where the service gives no layout of its own. */
import { ViewId } from '../vocabulary/class-data';

export interface LayoutNode {
  viewId: number;
  description: string;
  /** Pixels, or a length as it stands. */
  corner?: number | string;
  priority: number;
  /** 0: sizes are parts of the area around it; otherwise pixels. */
  layoutType: number;
  /** Width to height, as "1080:700"; only the whole room has it. */
  ratio?: string;
  width: number;
  height: number;
  x: number;
  y: number;
  /** Any other type than "color" names a picture. */
  background?: { type: string; value: string };
  children?: LayoutNode[];
}

type Place = [x: number, y: number, width: number, height: number];
interface Look {
  corner?: number;
  priority?: number;
  colour?: string;
  ratio?: string;
}

export function area(
  description: keyof typeof ViewId,
  [x, y, width, height]: Place,
  { corner = 0, priority = 0, colour, ratio }: Look = {},
  children: LayoutNode[] = [],
): LayoutNode {
  return {
    viewId: ViewId[description],
    description,
    corner,
    priority,
    layoutType: 0,
    ...(ratio && { ratio }),
    width,
    height,
    x,
    y,
    ...(colour && { background: { type: 'color', value: colour } }),
    ...(children.length > 0 && { children }),
  };
}

const PANEL_COLOUR = '#343450';

/** The side beside the courseware: the region "side", under the name that pages know. */
const func: LayoutNode = {
  ...area('side', [0.798, 0.014, 0.195, 0.974], { priority: 1 }, [
    area('teacherAvatar', [0, 0, 1, 0.271], { colour: PANEL_COLOUR }),
    area('myPreview', [0, 0.271, 1, 0.374], { corner: 8, priority: 2, colour: 'transparent' }),
  ]),
  description: 'func',
};

export const DefaultRoomLayout: { room: LayoutNode } = {
  room: area('room', [0, 0, 1, 1], { colour: '#262332', ratio: '1080:700' }, [
    area('header', [0, 0, 1, 0.07], { colour: PANEL_COLOUR }),
    area('main', [0, 0.07, 1, 0.93], {}, [
      area('center', [0.007, 0.014, 0.783, 0.974], { corner: 8, colour: PANEL_COLOUR }, [
        area('course', [0, 0, 1, 1], { corner: 8, colour: PANEL_COLOUR }),
      ]),
      func,
    ]),
  ]),
};

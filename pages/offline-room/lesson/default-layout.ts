import { area, type LayoutNode } from '../../room/data/layout';

/** The areas of the room, as the lesson's package describes them. */
export interface RoomLayout {
  room?: LayoutNode;
}

/** For lessons without a layout of their own: shows the courseware alone. */
export const DefaultRoomLayout: RoomLayout = {
  room: area('room', [0, 0, 1, 1], { colour: '#3A2FA8', ratio: '1080:700' }, [
    area('header', [0, 0, 1, 0.07], { colour: '#282180' }),
    area('main', [0, 0.09, 1, 0.89], {}, [
      area('center', [0, 0, 1, 1], { corner: 8, colour: '#3E28AF' }, [
        area('course', [0, 0, 1, 1], { corner: 12, colour: '#503CDD' }),
      ]),
    ]),
  ]),
};

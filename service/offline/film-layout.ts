/** The room of the recorded lessons, as the service describes it to the client: courseware and teacher. */
const createArea = (
  viewId: number,
  [x, y, width, height]: [number, number, number, number],
  colour?: string,
  children: object[] = [],
) => ({
  viewId,
  layoutType: 0,
  corner: children.length > 0 ? 0 : 8,
  priority: 0,
  x,
  y,
  width,
  height,
  ...(colour && { background: { enabled: true, type: 'color', value: colour } }),
  children,
});

const BACKGROUND_COLOUR = '#1f6168';
const BOARD_COLOUR = '#245c4a';
const PANEL_COLOUR = '#2b6d74';

export const filmLayout = {
  room: {
    ...createArea(10001, [0, 0, 1, 1], BACKGROUND_COLOUR, [
      createArea(10010, [0, 0, 1, 0.07]),
      createArea(10011, [0, 0.07, 1, 0.91], undefined, [
        createArea(10009, [0.007, 0.014, 0.783, 0.972], undefined, [
          createArea(10002, [0, 0, 1, 1], BOARD_COLOUR),
        ]),
        createArea(10003, [0.798, 0.014, 0.195, 0.972], undefined, [
          createArea(10007, [0, 0, 1, 0.274]),
          createArea(10020, [0, 0.292, 1, 0.61], PANEL_COLOUR),
          createArea(10021, [0, 0.92, 1, 0.08], PANEL_COLOUR),
        ]),
      ]),
    ]),
    ratio: '1080:700',
  },
};

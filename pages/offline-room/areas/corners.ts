export const CORNERS = ['left-top', 'left-bottom', 'right-top', 'right-bottom'] as const;

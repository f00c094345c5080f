import type { Page } from '../../shell/types';

/** The named event centre that joins the home page, the views over it and the main process. */
export interface EventCentre {
  addPageContents(name: string, page: Page): void;
  removePageContents(nameOrId: string | number): void;
  /** "*" names every page. */
  emitTo(name: string, event: string, ...args: unknown[]): void;
  /** Run in an isolated view's page after each navigation: its plug-in actions go to the home page. */
  pluginActionSender(): string;
}

export const noEventCentre: EventCentre = {
  addPageContents: () => {},
  removePageContents: () => {},
  emitTo: () => {},
  pluginActionSender: () => '',
};

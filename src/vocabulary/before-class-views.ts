/** What the home page, the views over it and the main process share beside the events of the view stack. */

/** Query keys in the address of a view's page. Their values are "1", the home page's id, and the view's name. */
export const BV_FLAG = 'isInBV';
export const BV_PARENTID_FLAG = 'BVParentID';
export const BV_NAME = 'BVName';

/** The view of the exercise book. */
export const BEFORE_CLASS_COCOS_ALIAS = 'COCOS';

/** The relay of plug-in actions from a view to the home page, and of their answers back. */
export const H5_PLUGIN_ACTION = {
  SEND: 'H5_PLUGIN_ACTION_CHANNEL',
  RETURN: 'H5_PLUGIN_ACTION_RETURN',
  INIT_CONTEXTBRIDGE_HACK: 'INIT_CONTEXTBRIDGE_HACK',
} as const;

const {
  VITE_NOTICE_HOST = '//notice.velmora.example',
  VITE_PUBLISH_TOKEN = '1_a3k9Zq7LmX2vRt8BcY5nWj4HdP6sFg1U',
} = import.meta.env ?? {};

/** Where beacons go. Without a scheme: the page's own is used. */
export const NOTICE_HOST = VITE_NOTICE_HOST;
/** The token with which a client asks the service for a newer version. */
export const PUBLISH_TOKEN = VITE_PUBLISH_TOKEN;

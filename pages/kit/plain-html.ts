import purify from 'dompurify';

/**
 * Pages that ask for a dialog write line breaks and bold words. The page that shows them may do more than they may, so
 * a text brings nothing along that runs.
 */
export const plainHtml = (text = ''): string => purify.sanitize(text);

import purify from 'dompurify';

/** No links, forms or styles: they would lead the page elsewhere, or hide the button that ends the question. */
const TAGS =
  'b strong i em u s small big sub sup br p div span font center h1 h2 h3 h4 ul ol li img hr table thead tbody tr th td'.split(
    ' ',
  );
const ATTRIBUTES = ['style', 'color', 'size', 'align', 'src', 'alt', 'width', 'height'];

/**
 * Pages that ask for a dialog write line breaks and bold words. The page that shows them may do more than they may, so
 * a text brings nothing along that runs.
 */
export const plainHtml = (text = ''): string =>
  purify.sanitize(text, { ALLOWED_TAGS: TAGS, ALLOWED_ATTR: ATTRIBUTES });

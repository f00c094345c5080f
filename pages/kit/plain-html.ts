import purify from 'dompurify';

/** Without links, forms and style sheets, which could navigate the page away, or hide the dialog's close button. */
const TAGS =
  'b strong i em u s small big sub sup br p div span font center h1 h2 h3 h4 ul ol li img hr table thead tbody tr th td'.split(
    ' ',
  );
const ATTRIBUTES = ['style', 'color', 'size', 'align', 'src', 'alt', 'width', 'height'];

/**
 * Sanitises the text of a dialog. Pages may use markup for line breaks and bold words; but the page that shows the
 * dialog has more rights than they have, so no script of theirs may run in it.
 */
export const toPlainHtml = (text = ''): string =>
  purify.sanitize(text, { ALLOWED_TAGS: TAGS, ALLOWED_ATTR: ATTRIBUTES });

/** Examples for the views over the home page. The page shows them as text and doesn't run them. */
const PAGE = 'vedozeroz://dist-render/render/pages/bvmTest/index.html';

const open = (hash: string, height: number) =>
  `DacetClient.BeforeClassBvManager.loadURLByCommonBV('${PAGE}${hash}', { x: 0, y: 0, width: 800, height: ${height} });`;
const later = (call: string) => `setTimeout(() => DacetClient.BeforeClassBvManager.${call}, 3000);`;
const lines = (...all: string[]) => all.join('\n');

const CLOSE_ITSELF = lines(
  'DacetClient.BeforeClassBvManager.closeTopBV();',
  '// 或者',
  'DacetClient.BeforeClassBvManager.closeBV(0, 1);',
);
const AFTER_CLOSE = `DacetClient.BeforeClassBvManager.afterTopBVClose(() => console.log('afterTopBVClose'));`;
const HEAR_WINDOW = `window.addEventListener('message', ({ data }) => console.log('收到消息', data.action));`;
const HEAR = `const id = DacetClient.BeforeClassBvManager.onMessage(message => console.log('收到消息', message));`;
const pass = (action: string) => `DacetClient.BeforeClassBvManager.passMessage({ action: '${action}' });`;

export interface Scenario {
  title: string;
  /** The page that opens a view. */
  H5_1: string;
  /** The page in the view. */
  H5_2: string;
}

export const SCENARIOS: readonly Scenario[] = [
  {
    title: 'H5_1 打开 H5_2，H5_2 自己关闭',
    H5_1: lines(
      `DacetClient.BeforeClassBvManager.beforeBVOpen(() => console.log('beforeBVOpen'));`,
      open('', 600),
    ),
    H5_2: CLOSE_ITSELF,
  },
  {
    title: 'H5_1 打开 H5_2，3 秒后由 H5_1 触发关闭',
    H5_1: lines(open('', 600), later('triggerTopBVClose()')),
    H5_2: `DacetClient.BeforeClassBvManager.beforeTopBVClose(() => console.log('beforeTopBVClose'));`,
  },
  {
    title: 'H5_1 打开两个页面，依次触发关闭',
    H5_1: lines(
      AFTER_CLOSE,
      open('#a', 400),
      open('#b', 400),
      later('triggerTopBVClose()'),
      later('triggerTopBVClose()'),
    ),
    H5_2: CLOSE_ITSELF,
  },
  {
    title: 'H5_1 打开两个页面，3 秒后刷新最上层页面',
    H5_1: lines(AFTER_CLOSE, open('#a', 400), open('#b', 400), later('reloadTopBV()')),
    H5_2: CLOSE_ITSELF,
  },
  {
    title: 'H5_1 与 H5_2 通过 window message 通信',
    H5_1: lines(HEAR_WINDOW, `console.log(await ${open('#a', 400).slice(0, -1)});`, pass('testFromBW')),
    H5_2: lines(HEAR_WINDOW, pass('testFromBV1')),
  },
  {
    title: 'H5_1 与 H5_2 通过 onMessage 双向通信',
    H5_1: lines(HEAR, pass('testFromBW'), 'DacetClient.BeforeClassBvManager.removeMessageListener(id);'),
    H5_2: lines(HEAR, pass('testFromBV1')),
  },
];

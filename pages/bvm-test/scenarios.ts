/** Examples for the views over the home page. The page shows them as text and doesn't run them. */
const PAGE = 'vedozeroz://dist-render/render/pages/bvmTest/index.html';

const openView = (hash: string, height: number) =>
  `DacetClient.BeforeClassBvManager.loadURLByCommonBV('${PAGE}${hash}', { x: 0, y: 0, width: 800, height: ${height} });`;
const afterThreeSeconds = (call: string) =>
  `setTimeout(() => DacetClient.BeforeClassBvManager.${call}, 3000);`;
const lines = (...texts: string[]) => texts.join('\n');

const CLOSE_ITSELF = lines(
  'DacetClient.BeforeClassBvManager.closeTopBV();',
  '// 或者',
  'DacetClient.BeforeClassBvManager.closeBV(0, 1);',
);
const AFTER_CLOSE = `DacetClient.BeforeClassBvManager.afterTopBVClose(() => console.log('afterTopBVClose'));`;
const LISTEN_TO_WINDOW = `window.addEventListener('message', ({ data }) => console.log('收到消息', data.action));`;
const LISTEN = `const id = DacetClient.BeforeClassBvManager.onMessage(message => console.log('收到消息', message));`;
const passMessage = (action: string) =>
  `DacetClient.BeforeClassBvManager.passMessage({ action: '${action}' });`;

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
      openView('', 600),
    ),
    H5_2: CLOSE_ITSELF,
  },
  {
    title: 'H5_1 打开 H5_2，3 秒后由 H5_1 触发关闭',
    H5_1: lines(openView('', 600), afterThreeSeconds('triggerTopBVClose()')),
    H5_2: `DacetClient.BeforeClassBvManager.beforeTopBVClose(() => console.log('beforeTopBVClose'));`,
  },
  {
    title: 'H5_1 打开两个页面，依次触发关闭',
    H5_1: lines(
      AFTER_CLOSE,
      openView('#a', 400),
      openView('#b', 400),
      afterThreeSeconds('triggerTopBVClose()'),
      afterThreeSeconds('triggerTopBVClose()'),
    ),
    H5_2: CLOSE_ITSELF,
  },
  {
    title: 'H5_1 打开两个页面，3 秒后刷新最上层页面',
    H5_1: lines(AFTER_CLOSE, openView('#a', 400), openView('#b', 400), afterThreeSeconds('reloadTopBV()')),
    H5_2: CLOSE_ITSELF,
  },
  {
    title: 'H5_1 与 H5_2 通过 window message 通信',
    H5_1: lines(
      LISTEN_TO_WINDOW,
      `console.log(await ${openView('#a', 400).slice(0, -1)});`,
      passMessage('testFromBW'),
    ),
    H5_2: lines(LISTEN_TO_WINDOW, passMessage('testFromBV1')),
  },
  {
    title: 'H5_1 与 H5_2 通过 onMessage 双向通信',
    H5_1: lines(
      LISTEN,
      passMessage('testFromBW'),
      'DacetClient.BeforeClassBvManager.removeMessageListener(id);',
    ),
    H5_2: lines(LISTEN, passMessage('testFromBV1')),
  },
];

/** Examples for the views over the home page. The page shows them as text and doesn't run them. */
const PAGE_URL = 'vedozeroz://dist-render/render/pages/bvmTest/index.html';

const createOpenViewCode = (hash: string, height: number) =>
  `DacetClient.BeforeClassBvManager.loadURLByCommonBV('${PAGE_URL}${hash}', { x: 0, y: 0, width: 800, height: ${height} });`;
const createDelayedCallCode = (call: string) =>
  `setTimeout(() => DacetClient.BeforeClassBvManager.${call}, 3000);`;
const joinLines = (...texts: string[]) => texts.join('\n');

const CLOSE_ITSELF_CODE = joinLines(
  'DacetClient.BeforeClassBvManager.closeTopBV();',
  '// 或者',
  'DacetClient.BeforeClassBvManager.closeBV(0, 1);',
);
const AFTER_CLOSE_CODE = `DacetClient.BeforeClassBvManager.afterTopBVClose(() => console.log('afterTopBVClose'));`;
const WINDOW_LISTENER_CODE = `window.addEventListener('message', ({ data }) => console.log('收到消息', data.action));`;
const CLIENT_LISTENER_CODE = `const id = DacetClient.BeforeClassBvManager.onMessage(message => console.log('收到消息', message));`;
const createPassMessageCode = (action: string) =>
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
    H5_1: joinLines(
      `DacetClient.BeforeClassBvManager.beforeBVOpen(() => console.log('beforeBVOpen'));`,
      createOpenViewCode('', 600),
    ),
    H5_2: CLOSE_ITSELF_CODE,
  },
  {
    title: 'H5_1 打开 H5_2，3 秒后由 H5_1 触发关闭',
    H5_1: joinLines(createOpenViewCode('', 600), createDelayedCallCode('triggerTopBVClose()')),
    H5_2: joinLines(
      'DacetClient.BeforeClassBvManager.beforeTopBVClose(() => {',
      `  console.log('beforeTopBVClose');`,
      '  DacetClient.BeforeClassBvManager.closeTopBV();',
      '});',
    ),
  },
  {
    title: 'H5_1 打开两个页面，依次触发关闭',
    H5_1: joinLines(
      AFTER_CLOSE_CODE,
      createOpenViewCode('#a', 400),
      createOpenViewCode('#b', 400),
      createDelayedCallCode('triggerTopBVClose()'),
      createDelayedCallCode('triggerTopBVClose()'),
    ),
    H5_2: CLOSE_ITSELF_CODE,
  },
  {
    title: 'H5_1 打开两个页面，3 秒后刷新最上层页面',
    H5_1: joinLines(
      AFTER_CLOSE_CODE,
      createOpenViewCode('#a', 400),
      createOpenViewCode('#b', 400),
      createDelayedCallCode('reloadTopBV()'),
    ),
    H5_2: CLOSE_ITSELF_CODE,
  },
  {
    title: 'H5_1 与 H5_2 通过 window message 通信',
    H5_1: joinLines(
      WINDOW_LISTENER_CODE,
      `console.log(await ${createOpenViewCode('#a', 400).slice(0, -1)});`,
      createPassMessageCode('testFromBW'),
    ),
    H5_2: joinLines(WINDOW_LISTENER_CODE, createPassMessageCode('testFromBV1')),
  },
  {
    title: 'H5_1 与 H5_2 通过 onMessage 双向通信',
    H5_1: joinLines(
      CLIENT_LISTENER_CODE,
      createPassMessageCode('testFromBW'),
      'DacetClient.BeforeClassBvManager.removeMessageListener(id);',
    ),
    H5_2: joinLines(CLIENT_LISTENER_CODE, createPassMessageCode('testFromBV1')),
  },
];

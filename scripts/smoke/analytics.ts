/** A page of the service counts what is done on it, and a tester follows that from the tracking platform. */
import { strict as assert } from 'node:assert';
import { waitFor } from '../../driver/client';
import { type Context, HOME_PAGE, type Step, waitForRequest } from './context';

const STEP_REPORT_PATH = '/qel-track/config-center/grabBagReportUrl';

export const analyticsSteps: Step[] = [['a tester follows a click on a page of the service', followClick]];

async function followClick({ client, service, photograph }: Context) {
  const home = await client.findPage(HOME_PAGE);
  const address = `${service.origin}/student/courses?isTrackTest=1&connectCode=27`;
  const roomLiteral = JSON.stringify(JSON.stringify({ enter: address }));
  await client.run(home.id, `DacetClient.invokeMethod('GoClassRoom', ${roomLiteral})`);
  const page = await client.findPage('/student/courses');
  await client.until(page.id, `document.querySelector('.tool-test-status') !== null`);
  // Looks at records of any collector: on a slow computer the first ones are sent before the tester's run has begun,
  // and thus to the usual collector.
  await waitFor("the page's rules at work", 10_000, async () =>
    service.requests.some(({ query }) => query.name === 'course_seen'),
  );
  await client.click(page.id, '.course button');
  const clickReport = await waitForRequest(
    service,
    '/nlogtj/h5_tool_test',
    ({ query }) => query.name === 'course_clicked',
  );
  await photograph('followed-page');
  const { gid, i, course } = clickReport.query;
  assert.deepEqual([i, course], ['27', '数学思维']);
  const stepReports = await waitFor('all steps of the click', 10_000, async () => {
    const reports = service.requests.filter(
      ({ path, body }) => path === STEP_REPORT_PATH && body.includes(gid!),
    );
    return reports.length === 5 ? reports : undefined;
  });
  await client.run(page.id, 'QelAnalytics.stats.qa.endTest()');
  await client.run(page.id, 'void EV2Client.invokeMethod.exitClassRoom()');
  return `${stepReports.length} steps`;
}

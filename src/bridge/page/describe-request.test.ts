import { expect, test } from 'vitest';
import { collectGarbage } from '../../base/tools/garbage';
import { describeRequest } from './describe-request';

test('the log lines of long answers do not keep the answers in memory', () => {
  const measureUsedBytes = () => {
    collectGarbage();
    return process.memoryUsage().heapUsed;
  };
  const usedBytesBefore = measureUsedBytes();
  const lines = Array.from({ length: 50 }, () => describeRequest({ fileList: 'x'.repeat(1_000_000) }));
  expect(measureUsedBytes() - usedBytesBefore).toBeLessThan(10_000_000);
  expect(lines[0]).toHaveLength(1000);
});

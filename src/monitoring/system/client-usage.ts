import { application } from '../../shell';
import type { ProcessMetric } from '../../shell/types';
import { kilobytesToMegabytes, round } from '../senders/values';

/** Sums over all processes of the client. */
export interface ClientTotals {
  /** Per cent of one core. */
  cpu: number;
  workingSetKB: number;
  peakWorkingSetKB: number;
  privateMemoryKB: number;
}

export interface ClientUsage {
  /** Per cent. */
  cpu: number;
  /** Megabytes. */
  ram: number;
  peak: number;
  private: number;
}

function addUp(metrics: readonly ProcessMetric[]): ClientTotals {
  const sum = (member: keyof ClientTotals) =>
    metrics.reduce((total, metric) => total + (metric[member] || 0), 0);
  return {
    cpu: sum('cpu'),
    workingSetKB: sum('workingSetKB'),
    peakWorkingSetKB: sum('peakWorkingSetKB'),
    privateMemoryKB: sum('privateMemoryKB'),
  };
}

/** Zeros when the shell can't tell. */
export async function measureClientTotals(): Promise<ClientTotals> {
  return addUp(await application.metrics().catch(() => []));
}

export const toClientUsage = (totals: ClientTotals): ClientUsage => ({
  cpu: round(totals.cpu),
  ram: kilobytesToMegabytes(totals.workingSetKB),
  peak: kilobytesToMegabytes(totals.peakWorkingSetKB),
  private: kilobytesToMegabytes(totals.privateMemoryKB),
});

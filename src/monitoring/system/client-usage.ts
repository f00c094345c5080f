import { application } from '../../shell';
import type { ProcessMetric } from '../../shell/types';
import { round, toMegabytes } from '../senders/values';

/** Sums over all processes of the client: per cent of one core, and kilobytes. */
export interface ClientTotals {
  cpu: number;
  workingSet: number;
  peakWorkingSet: number;
  privateBytes: number;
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
    workingSet: sum('workingSet'),
    peakWorkingSet: sum('peakWorkingSet'),
    privateBytes: sum('privateBytes'),
  };
}

/** Zeros when the shell can't tell. */
export async function clientTotals(): Promise<ClientTotals> {
  return addUp(await application.metrics().catch(() => []));
}

export const inMegabytes = (totals: ClientTotals): ClientUsage => ({
  cpu: round(totals.cpu),
  ram: toMegabytes(totals.workingSet),
  peak: toMegabytes(totals.peakWorkingSet),
  private: toMegabytes(totals.privateBytes),
});

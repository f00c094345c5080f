import { appState, STATE } from '../../base/store/state-hub';
import { grayControl } from '../../settings/gray-control';
import { application } from '../../shell';
import { VANTOR_KEY } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { asRecord, kilobytesToMegabytes } from '../senders/values';

interface ViewStrategy {
  /** Spelled so by the service. */
  soucetype: string | number;
  /** Milliseconds until the process is measured. */
  interval: number;
}

/**
 * Reports how long views take to load and, a while later, what their processes use. The strategy service says for which
 * source types.
 */
export class ContainerService {
  private readonly sourceTypes = new Map<number, string>();

  /** `pid` is 0 when the engine doesn't tell it. Then only the load time is reported. */
  bvPrefReport(pid: number | undefined, sourceType: string | number | undefined, loadTime: number): void {
    if (pid === undefined || !sourceType) return;
    if (pid) this.remember(pid, String(sourceType));

    const strategy = findStrategy(sourceType);
    if (!strategy) return;
    if (loadTime) apmTool._log2APM({ pro_bv_soucetype: sourceType, pro_bv_loadtime: loadTime });
    if (pid) setTimeout(() => void reportProcess(pid), strategy.interval).unref();
  }

  getSourceTypeByPid(pid: number): string | undefined {
    return this.sourceTypes.get(pid);
  }

  private remember(pid: number, sourceType: string): void {
    this.sourceTypes.set(pid, sourceType);
    appState.setState(STATE.PERFORMANCE.PID_SOURCETYPE_MAP, new Map(this.sourceTypes));
  }
}

export const containerInstance = new ContainerService();

function findStrategy(sourceType: string | number): ViewStrategy | undefined {
  const { hit, list } = asRecord(grayControl.queryVantorConfig(VANTOR_KEY.BW_BV_PERFORMANCE));
  if (!hit || !Array.isArray(list)) return undefined;
  return list.find((entry: ViewStrategy) => String(entry.soucetype) === String(sourceType));
}

/** Reports what a process uses, unless it has ended since. */
async function reportProcess(pid: number): Promise<void> {
  const metrics = await application.metrics().catch(() => []);
  const process = metrics.find(metric => metric.pid === pid);
  if (!process) return;
  apmTool._log2APM({
    pro_bv_pid: pid,
    pro_bv_protyep: process.type || 'Unknown',
    pro_bv_cpu: Number((process.cpu || 0).toFixed(2)),
    pro_bv_promemory: kilobytesToMegabytes(process.workingSetKB),
    pro_bv_peakmemory: kilobytesToMegabytes(process.peakWorkingSetKB),
  });
}

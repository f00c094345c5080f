/** The groups of a class and their energy, as rows in the order in which they are shown. */
export interface EnergyGroup {
  groupId: number | string;
  groupName: string;
  score: number | string;
  totalScore?: number | string;
}
export interface EnergyData {
  /** The student's own group. */
  groupId?: number | string;
  data?: { isFinish?: number | string; groupInfo?: EnergyGroup[] };
}
export interface EnergyRow {
  groupId: number | string;
  groupName: string;
  isOwn: boolean;
  score: number;
  /** Since the record before. */
  addScore: number;
  /**
   * The bar's colour. Empty for the student's own group, whose bar is gold, and for groups that come after the colours
   * are used up.
   */
  color: string;
  percent: number;
  /** 0 for the best; equal scores share a rank. */
  rankIndex: number;
}

const COLORS = ['#e77f59', '#5cf1d1', '#c05af1', '#55aaff', '#94e373'];

export class EnergyRanking {
  private readonly rowsByGroup = new Map<string, EnergyRow>();
  private usedColorCount = 0;

  /** Groups keep their colour, and a score never falls. */
  update(groups: readonly EnergyGroup[], ownGroupId: unknown): EnergyRow[] {
    const rows = groups.map(group => this.updateRow(group, String(group.groupId) === String(ownGroupId)));
    rows.sort((a, b) => b.score - a.score || Number(b.isOwn) - Number(a.isOwn));
    let rank = 0;
    return rows.map((row, index) => {
      if (index > 0 && row.score !== rows[index - 1]!.score) rank++;
      return { ...row, rankIndex: rank };
    });
  }

  private updateRow({ groupId, groupName, totalScore, ...group }: EnergyGroup, isOwn: boolean): EnergyRow {
    // As text "100" would be less than "9".
    const score = Number(group.score);
    const percent = percentOf(score, totalScore);
    const row = this.rowsByGroup.get(String(groupId));
    if (!row) {
      const color = isOwn ? '' : (COLORS[this.usedColorCount++] ?? '');
      const newRow = { groupId, groupName, isOwn, score, addScore: 0, color, percent, rankIndex: 0 };
      this.rowsByGroup.set(String(groupId), newRow);
      return newRow;
    }
    // The first records may come before the classroom page knows the student's group, and later ones may not name it.
    if (isOwn) Object.assign(row, { isOwn, color: '' });
    if (score >= row.score) Object.assign(row, { addScore: score - row.score, score, percent });
    return row;
  }
}

function percentOf(score: number, total: number | string = 0): number {
  return Number(total) > 0 ? Math.min(100, Math.floor((score / Number(total)) * 100)) : 0;
}

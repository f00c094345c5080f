export class ContainerService {
  bvPrefReport(_pid: number, _sourceType: string | number, _loadTime: number): void {}
  getSourceTypeByPid(_pid: number): string | undefined {
    return undefined;
  }
}

export const containerInstance = new ContainerService();

/** The client, as a classroom's page uses it. In a plain browser there is none: the room can still be looked at. */

export interface RoomHost {
  leave(): void;
}

interface HostObjects {
  EV2Client?: { invokeMethod: { exitClassRoom(): Promise<unknown> } };
  DacetClient?: { invokeMethod(name: string, ...args: unknown[]): void };
}
const { EV2Client: ev2, DacetClient: dacet } = globalThis as HostObjects;

export const classroomHost = (): RoomHost => ({
  leave: () => void ev2?.invokeMethod.exitClassRoom(),
});

export const olderHost = (): RoomHost => ({
  leave: () => dacet?.invokeMethod('ExitClassRoom'),
});

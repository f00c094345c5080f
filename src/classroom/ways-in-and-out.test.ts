import { beforeEach, expect, test, vi } from 'vitest';
import { FakeWindow, fakeShell, made, resetFakeShell } from '../../test/support/fake-shell';
import { roomControllerEvent } from '../base/events/event-bus';
import { appState, STATE } from '../base/store/state-hub';
import { studentAppConfig } from '../config';
import { windowAdapter } from '../home';
import { doubleCloud } from '../network';
import { ExitRoomType, IAPPStageEnum, IEntryEnum, RoomType } from '../vocabulary';
import { exitRoomEntry } from './entry/exit-room';
import { goClassRoomEntry } from './entry/go-class-room';
import { AppBusinessManager } from './entry/stage-machine';
import { connectClassroom } from './neighbours';
import { EV2AppInit } from './rooms/classroom-controller';

vi.mock('../shell', async () => (await import('../../test/support/fake-shell')).fakeShell);
vi.mock('../monitoring/reports/reports');
vi.mock('../monitoring/senders/apm');
vi.mock('../monitoring/uploads/log-archives');
vi.mock('../settings/gray-control');

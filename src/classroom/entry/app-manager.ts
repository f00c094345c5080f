import { sourceManager } from '../../courseware/source-manager';
import { localLoadManager } from '../../network';
import { classCourseware } from '../courseware/class-courseware';
import { exitRoomEntry } from './exit-room';
import { goClassRoomEntry } from './go-class-room';
import { AppBusinessManager } from './stage-machine';

export const appManager = new AppBusinessManager({
  goClassRoom: goClassRoomEntry,
  exitRoom: exitRoomEntry,
  submodules: [sourceManager, classCourseware],
  localLoadManager,
});

import { type Ref, ref } from 'vue';
import { client } from './dacet-client';

/**
 * Whether a page that can call any method of the host object is locked. Any site could lead children there and tell
 * them what to enter, so clients of families ask for the code first. Without a client there is nothing to lock.
 */
export function useToolsLock(): Ref<boolean> {
  const isLocked = ref(client !== undefined);
  client?.addEventListener('RetGetAppInfo', ({ envType }) => {
    if (envType === 'Test') isLocked.value = false;
  });
  client?.invokeMethod('GetAppInfo');
  return isLocked;
}

import { type Ref, ref } from 'vue';
import { client } from './dacet-client';

/**
 * For pages that call whatever method of the host somebody wishes. Any page can lead a child there and tell him what to
 * do: a family's client asks for the code first. Without a client there is nothing to lock.
 */
export function useToolsLock(): Ref<boolean> {
  const isLocked = ref(client !== undefined);
  client?.addEventListener('RetGetAppInfo', ({ envType }) => {
    if (envType === 'Test') isLocked.value = false;
  });
  client?.invokeMethod('GetAppInfo');
  return isLocked;
}

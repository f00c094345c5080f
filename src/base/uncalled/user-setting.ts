import { userSettingManager } from '../files/user-settings';

export async function initializeUserSetting(): Promise<
  { success: true } | { success: false; error: string }
> {
  try {
    await userSettingManager.initialize();
    return { success: true };
  } catch (error) {
    return { success: false, error: (error as Error).message };
  }
}

import { ref } from 'vue';
import { client } from './client';
import { ask } from './service';

interface Student {
  uid: string;
  tel: string;
  name: string;
}

/** Nothing before the service has said who is signed in; null when nobody is. */
const student = ref<Student | null>();

export function useStudent() {
  return { student, restore, signIn, signOut };
}

/** After a reload the service still knows the student; the client is told again and knows what to ignore. */
async function restore(): Promise<void> {
  student.value = await ask<Student | null>('me').catch(() => null);
  if (student.value) client.signIn(student.value.tel, student.value.uid, '');
}

async function signIn(tel: string, code: string): Promise<void> {
  const { cookie, ...who } = await ask<Student & { cookie: string }>('signin', { tel, code });
  client.signIn(who.tel, who.uid, cookie);
  student.value = who;
}

async function signOut(): Promise<void> {
  await ask('signout', {}).catch(() => {});
  client.signOut();
  student.value = null;
}

import { ref } from 'vue';
import { forgetAnswers } from './answers';
import { client } from './client';
import { ask } from './service';

export interface Student {
  uid: string;
  tel: string;
  name: string;
}

/** Nothing before the service has said who is signed in; null when nobody is. */
const student = ref<Student | null>();
/** Why the service has not said so. */
const fault = ref('');

export function useStudent() {
  return { student, fault, restore, signIn, signOut };
}

/** The client's page without a network greets the student by it, and shows his lessons. */
const remember = (now: Student | null) =>
  localStorage.setItem(
    'win_student_userInfo',
    JSON.stringify({ isLogin: now !== null, uid: now?.uid, uname: now?.name }),
  );

/** After a reload the service still knows the student; the client is told again and knows what to ignore. */
async function restore(): Promise<void> {
  fault.value = '';
  try {
    student.value = await ask<Student | null>('me');
  } catch (error) {
    fault.value = (error as Error).message;
  }
  if (student.value === undefined) return;
  remember(student.value);
  if (student.value) client.signIn(student.value.tel, student.value.uid, '');
}

async function signIn(tel: string, code: string): Promise<void> {
  const { cookie, ...who } = await ask<Student & { cookie: string }>('signin', { tel, code });
  remember(who);
  client.signIn(who.tel, who.uid, cookie);
  student.value = who;
}

async function signOut(): Promise<void> {
  // The client forgets the session, whether the service has heard of it or not.
  await ask('signout', {}, 3000).catch(() => {});
  remember(null);
  client.signOut();
  forgetAnswers();
  student.value = null;
}

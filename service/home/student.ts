import { ref } from 'vue';
import { client } from './client';
import { request } from './service';
import { forgetAnswers } from './service-answers';

export interface Student {
  uid: string;
  tel: string;
  name: string;
}

/** The student who is signed in. Undefined until the service has answered, null if nobody is signed in. */
const student = ref<Student | null>();
/** Why the service couldn't be asked who is signed in; otherwise empty. */
const fault = ref('');

export function useStudent() {
  return { student, fault, loadStudent, signIn, signOut };
}

/** Stores who is signed in, for the client's offline page: it shows a greeting and the student's lessons. */
const storeStudent = (newStudent: Student | null) =>
  localStorage.setItem(
    'win_student_userInfo',
    JSON.stringify({ isLogin: newStudent !== null, uid: newStudent?.uid, uname: newStudent?.name }),
  );

/** Asks the service who is signed in, as after a reload. The client is told again; it ignores what it knows already. */
async function loadStudent(): Promise<void> {
  try {
    student.value = await request<Student | null>('me');
    fault.value = '';
  } catch (error) {
    fault.value = (error as Error).message;
  }
  if (student.value === undefined) return;
  storeStudent(student.value);
  if (student.value) client.signIn(student.value.tel, student.value.uid, '');
}

async function signIn(tel: string, code: string): Promise<void> {
  const { cookie, ...newStudent } = await request<Student & { cookie: string }>('signin', { tel, code });
  storeStudent(newStudent);
  client.signIn(newStudent.tel, newStudent.uid, cookie);
  student.value = newStudent;
}

async function signOut(): Promise<void> {
  // The student is signed out here even if the request to the service fails.
  await request('signout', {}, 3000).catch(() => {});
  storeStudent(null);
  client.signOut();
  forgetAnswers();
  student.value = null;
}

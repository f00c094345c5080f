/** The home page and what it asks: sign-in, this week's lessons, practice before class. */
import { fileFaultOf, withPageFault } from '../bad-hosts';
import { answerBuiltFile, createAssetsRoute } from '../built-pages';
import type { Peer, ServiceAnswer, ServiceRequest } from '../server';
import { listWeekLessons } from '../week';

/** The client knows the session cookie by this name, and sends it with its own requests. */
const SESSION_COOKIE = 'RIROVO';

/** Any telephone number signs in with this code; the same number is always the same student. */
const SIGN_IN_CODE = '2468';

let isPageHeld = false;
let releaseFunctions: (() => void)[] = [];

/** Holds back the answers to all requests for the home page, until it is called with false. */
export function setHomePageHeld(isHeld: boolean): void {
  isPageHeld = isHeld;
  if (isHeld) return;
  for (const release of releaseFunctions) release();
  releaseFunctions = [];
}

async function answerHomePage(request: ServiceRequest): Promise<ServiceAnswer> {
  if (isPageHeld) await new Promise<void>(resolve => releaseFunctions.push(resolve));
  return withPageFault(request, await answerBuiltFile('home', 'index.html'));
}

const nameOf = (tel: string) => ['小满', '子涵', '一诺', '沐阳', '知夏'][Number(tel.at(-1)) % 5]!;
const studentOf = (tel: string) => ({ uid: `2${tel}`, tel, name: nameOf(tel) });

function signIn(request: ServiceRequest): ServiceAnswer {
  const { tel, code } = request.json<{ tel?: string; code?: string }>();
  if (!/^1\d{10}$/.test(tel ?? '')) return { body: { errNo: 1, errMsg: '请输入 11 位手机号' } };
  if (code !== SIGN_IN_CODE) return { body: { errNo: 2, errMsg: '验证码不正确，请重新输入' } };
  const cookie = `session-${tel}`;
  return {
    headers: { 'set-cookie': `${SESSION_COOKIE}=${cookie}; Path=/; Max-Age=2592000` },
    body: { errNo: 0, data: { ...studentOf(tel!), cookie } },
  };
}

/** The student whose session cookie the request carries. */
export function findSignedInStudent(request: ServiceRequest) {
  const tel = request.headers.cookie?.match(`${SESSION_COOKIE}=session-(\\d{11})`)?.[1];
  return tel ? studentOf(tel) : null;
}

/** Answers with the data of `answer`, or with an error if nobody is signed in. */
export const forStudent =
  (answer: (uid: string, request: ServiceRequest) => unknown) =>
  async (request: ServiceRequest): Promise<ServiceAnswer> => {
    const student = findSignedInStudent(request);
    return {
      body: student
        ? { errNo: 0, data: await answer(student.uid, request) }
        : { errNo: 3, errMsg: '请先登录' },
    };
  };

const assets = createAssetsRoute('home', '/student');

export const peer: Peer = {
  name: 'home',
  routes: [
    { method: 'GET', path: '/student/home', answer: answerHomePage },
    { ...assets, answer: (request, match) => fileFaultOf(request) ?? assets.answer(request, match) },
    { method: 'POST', path: '/student/api/signin', answer: signIn },
    {
      method: 'POST',
      path: '/student/api/signout',
      answer: () => ({
        headers: { 'set-cookie': `${SESSION_COOKIE}=; Path=/; Max-Age=0` },
        body: { errNo: 0 },
      }),
    },
    {
      method: 'GET',
      path: '/student/api/me',
      answer: request => ({ body: { errNo: 0, data: findSignedInStudent(request) } }),
    },
    {
      method: 'GET',
      path: '/student/api/week',
      answer: forStudent((_uid, request) => listWeekLessons(new Date(), request.origin)),
    },
  ],
};

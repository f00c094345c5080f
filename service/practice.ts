/** The exercises that students do before class. */
import { createRectangle, type Figure } from './courseware/questions';

export interface PracticeQuestion {
  tid: number;
  text: string;
  figure?: Figure;
  options: string[];
  /** The index of the right option. */
  right: number;
}

export interface Practice {
  id: string;
  title: string;
  subject: string;
  minutes: number;
  questionCount: number;
  /** How many answers the service has. */
  answerCount: number;
}

/** An answer as it is sent to the service, which keeps only the first one for each question. */
export interface PracticeAnswer {
  practiceId: string;
  tid: number;
  /** What the child has chosen first. */
  value: number;
}

interface PracticePlan extends Omit<Practice, 'questionCount' | 'answerCount'> {
  questions: PracticeQuestion[];
}

const createQuestion = (tid: number, text: string, options: string[], right: number, figure?: Figure) => ({
  tid,
  text,
  options,
  right,
  figure,
});

export const practicePlans: readonly PracticePlan[] = [
  {
    id: 'p1',
    subject: '数学',
    title: '周长小热身',
    minutes: 3,
    questions: [
      createQuestion(
        4101,
        '小鸟绕着边长 4 米的正方形池塘飞一圈，飞了多少米？',
        ['8 米', '16 米', '12 米'],
        1,
        createRectangle(4, 4, '米'),
      ),
      createQuestion(
        4102,
        '长方形菜地长 5 米、宽 2 米，周长是多少？',
        ['14 米', '10 米', '7 米'],
        0,
        createRectangle(5, 2, '米'),
      ),
      createQuestion(
        4103,
        '用一根 12 厘米长的绳子围成一个正方形，每条边有多长？',
        ['4 厘米', '6 厘米', '3 厘米'],
        2,
      ),
      createQuestion(
        4104,
        '正方形边长 5 厘米，长方形长 6 厘米、宽 3 厘米，哪个图形的周长更长？',
        ['正方形', '长方形', '一样长'],
        0,
      ),
    ],
  },
  {
    id: 'p2',
    subject: '英语',
    title: '动物单词找一找',
    minutes: 2,
    questions: [
      createQuestion(4201, '“小鸟”用英语怎么说？', ['bird', 'bear', 'bread'], 0),
      createQuestion(4202, '谁会“quack, quack”地叫？', ['cat', 'duck', 'dog'], 1),
      createQuestion(4203, '哪一种动物住在水里？', ['monkey', 'horse', 'fish'], 2),
    ],
  },
  {
    id: 'p3',
    subject: '语文',
    title: '古诗填空',
    minutes: 2,
    questions: [
      createQuestion(4301, '两个黄鹂鸣翠柳，一行白鹭上＿＿。', ['青天', '青山', '蓝天'], 0),
      createQuestion(4302, '小荷才露尖尖角，早有＿＿立上头。', ['蝴蝶', '蜻蜓', '小鸟'], 1),
    ],
  },
];

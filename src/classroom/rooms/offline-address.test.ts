import { expect, test } from 'vitest';
import { runtimeConfig } from '../../config';
import { interceptOfflineURL } from './offline-address';

test.each([
  [
    'vedozeroz://static/elearning/course/local_videoplayer?lessonId=7',
    'vedozeroz://static/pages/videoplayer.html?lessonId=7&offinep=/elearning/course/local_videoplayer',
  ],
  [
    'vedozeroz://static/elearning/course/local_videoplayer_tss?id=7',
    'vedozeroz://static/pages/videoplayer_tss.html?id=7&offinep=/elearning/course/local_videoplayer',
  ],
  [
    'vedozeroz://static/elearning/course/videoplayer?lessonId=7',
    'vedozeroz://static/pages/videoplayer.html?lessonId=7&offinep=/elearning/course/local_videoplayer',
  ],
  [
    'file:///elearning/course/local_videoplayer?film=https://a//b',
    'vedozeroz://static/pages/videoplayer.html?film=https://a//b&offinep=/elearning/course/local_videoplayer',
  ],
  [
    'https://velmora-class.example/live',
    'https://velmora-class.example/live?offinep=/elearning/course/local_videoplayer',
  ],
])('%s is loaded as %s to play a lesson from the disk', (address, expected) => {
  runtimeConfig.offlineSanliveRoom = '/pages';
  expect(interceptOfflineURL(address)).toBe(expected);
});

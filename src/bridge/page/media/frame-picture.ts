/** The video's picture as a data URL, PNG or JPEG by the ending of `path`. Without a size it keeps the video's. */
export function takeVideoPicture(video: HTMLVideoElement, path: string, width = 0, height = 0): string {
  if (!video.videoWidth) throw new Error('there is no picture yet');
  const canvas = document.createElement('canvas');
  canvas.width = width || video.videoWidth;
  canvas.height = height || video.videoHeight;
  canvas.getContext('2d')!.drawImage(video, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL(/\.png$/i.test(path) ? 'image/png' : 'image/jpeg');
}

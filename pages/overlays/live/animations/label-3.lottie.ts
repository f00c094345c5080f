import { titleAward } from '../../../../scripts/artwork/title-award';

export default titleAward(3);
